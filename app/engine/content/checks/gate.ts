// Whether a state may be loaded into Live or rendered here.
import type { ContentEntry } from './entries.ts'
import type { ContentScope } from './options.ts'
import { soundOf, unitOf } from './units.ts'

export function allows(scope: ContentScope, id: string, sha: string): boolean {
  const { ctx, entries, loop, tool } = scope
  const entry = entries.get(id)
  if (!entry) {
    // The next pass makes its entry.
    const unit = loop.started ? unitOf(ctx.client.doc, id) : undefined
    return !unit || !entries.inLive(unit) || tool() === undefined
  }
  if (entry.sha !== sha) return false
  switch (entry.status) {
    case 'same':
      return true
    case 'unknown':
      return !entry.result?.sandboxFailed
    case 'checking':
      return (entries.isLight(entry) && !entries.isForeign(entry.unit)) || provisional(scope, entry)
    default:
      return false
  }
}

export const checksStates = ({ loop, tool }: Pick<ContentScope, 'loop' | 'tool'>): boolean =>
  loop.started && tool() !== undefined

/** A state that enters Live was checked with the very plug-in that Live gives it to. */
export function entersLive(scope: ContentScope, id: string, sha: string): boolean {
  const { entries } = scope
  if (!allows(scope, id, sha)) return false
  if (!checksStates(scope)) return true
  const unit = entries.get(id)?.unit
  return unit !== undefined && entries.here(unit)?.pluginId === unit.pluginId
}

/** An own state renders while it is checked; the renders are taken back if it turns out to lack something. */
export const provisional = ({ entries }: ContentScope, entry: ContentEntry): boolean =>
  entry.status === 'checking' &&
  entry.settled !== 'same' &&
  !entries.isLight(entry) &&
  entries.ownDoing(entry.unit)

/** Another computer's state is rendered in the sandbox only, which not every system has. */
const hasSandbox = ({ entries, sandbox }: ContentScope, { unit, result }: ContentEntry): boolean =>
  !entries.isForeign(unit) || (sandbox?.isHere === true && !result?.sandboxFailed)

/** What a device's last patch needed says nothing of a collaborator's new one, whose samples may not be here. */
export function rendersHere(scope: ContentScope, entry: ContentEntry): boolean {
  const { ctx, entries } = scope
  // The document may hold another patch since the last pass.
  const unit = unitOf(ctx.client.doc, entry.id) ?? entry.unit
  const isChecked = entry.status !== 'checking' && entry.sound === soundOf(unit)
  // Also one that a borrower made with this computer's plug-in.
  const isFromHere = entries.ownDoing(unit) || entries.isAuthor(unit)
  return !entry.lacking && hasSandbox(scope, entry) && (isChecked || isFromHere)
}
