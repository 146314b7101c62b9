// Tracks since when each clip's sound has been unchanged. A recording counts only for the fingerprint
// that held from its first frame to its last.
import { SONG_ID } from '@vantoro/core'
import type { Doc, SyncChange } from '@vantoro/core'
import { passageSig } from '../../render/index.ts'
import type { OkLiveChain } from '../../render/index.ts'
import { shortSig, stepsAt } from '../sound/clip-captures.ts'
import type { ClipStep } from '../sound/clip-captures.ts'
import { passagesOf } from '../sound/passages.ts'
import type { Passage } from '../sound/passages.ts'
import { placeOf } from './clip-slices.ts'
import type { CaptureScope } from './scope.ts'
import { SoundEdits } from './sound-edits.ts'

const ENTRIES_KEPT = 8
const MOST_KEYS = 20_000

export interface SigEntry {
  sig: string
  /** Where the clip stood: recordings are searched for it there. */
  place: string
  /** Wall time. */
  since: number
  tempo: number
  /** So long after `since` Live may still have played the sound before. */
  margin: number
  /** Until then Live certainly played it. */
  until?: number
  /** Its sound was put in the clip as its last capture once. */
  wasKept?: boolean
}

/** Oldest first. */
export type History = readonly SigEntry[]

interface Parts {
  keys: string[]
  drives: string
  clip: string
}

export function heldThrough(history: History, wall0: number, wall1: number): SigEntry | undefined {
  const entry = history.findLast(({ since, margin }) => since + margin <= wall0)
  return (entry?.until ?? Infinity) > wall1 ? entry : undefined
}

/** The track or bus that a node belongs to; the song for itself. */
function ownerOf(doc: Doc, id: string | null): string | undefined {
  if (id === SONG_ID) return id
  let node = doc.get(id ?? '')
  while (node && node.parent !== SONG_ID) node = doc.get(node.parent ?? '')
  return node?.id
}

function whatChanged({ units }: OkLiveChain, old: Parts, now: Parts): string {
  const changed = now.keys.flatMap((key, i) =>
    key === old.keys[i] ? [] : [`the settings of ${units[i]!.name}`],
  )
  if (old.keys.length !== now.keys.length) changed.push('the chain')
  if (old.drives !== now.drives) changed.push('its automation')
  if (old.clip !== now.clip) changed.push('the clip (notes, loop, groove, tempo...)')
  return changed.join(', ') || '?'
}

export class Fingerprints {
  /** By clip and unit, and for a bus's song by passage too: of what the last look found. */
  histories = new Map<string, History>()
  private readonly scope: CaptureScope
  private readonly parts = new Map<string, Parts>()
  private readonly soundEdits: SoundEdits
  /** By track: when somebody else, and when the person here, last changed it. */
  private readonly remoteEdits = new Map<string, number>()
  private readonly localEdits = new Map<string, number>()

  constructor(scope: CaptureScope) {
    this.scope = scope
    this.soundEdits = new SoundEdits(scope)
  }

  onChange(event: SyncChange): void {
    if (event.origin === 'local' && event.kind !== 'edit') return
    this.soundEdits.note(event)
    const { client, clock } = this.scope.ctx
    const edits = event.origin === 'local' ? this.localEdits : this.remoteEdits
    for (const change of event.changes) {
      const id =
        change.kind === 'create'
          ? change.node.id
          : change.kind === 'delete'
            ? change.node.parent
            : change.id
      const owner = ownerOf(client.doc, id)
      if (owner) edits.set(owner, clock.now())
    }
  }

  of({ one, step }: ClipStep, k = 0): History {
    return this.histories.get(keyOf({ one, step }, k)) ?? []
  }

  /** Notes what holds now at the recorded units. */
  look(places: readonly { chain: OkLiveChain; deviceId: string }[]): void {
    const before = this.histories
    // A clip that was deleted or emptied begins anew once it is back: what played meanwhile isn't its sound.
    this.histories = new Map()
    for (const { chain, deviceId } of places) this.watch(chain, deviceId, before)
    this.soundEdits.looked()
  }

  private watch(chain: OkLiveChain, unitId: string, before: Fingerprints['histories']): void {
    const { ctx, model, journal, where, timings, loop } = this.scope
    const { trackId } = chain
    const latest = (edits: Map<string, number>): number =>
      Math.max(
        0,
        ...(chain.bus ? edits.values() : [trackId, SONG_ID].map((id) => edits.get(id) ?? 0)),
      )
    const [remote, local, now] = [
      latest(this.remoteEdits),
      latest(this.localEdits),
      ctx.clock.now(),
    ]
    const { tempo } = model.liveRendersOf(ctx.client.doc, trackId).timing
    const isBehind = this.soundEdits.behindOn(chain)

    /** Returns the entry that a new fingerprint replaced. */
    const note = (at: ClipStep, sig: string, passage?: Passage): SigEntry | undefined => {
      const key = keyOf(at, passage?.k)
      const place = JSON.stringify(placeOf(ctx, at.one.clip) ?? null)
      // An entry's age counts from its end: what held for an hour may have been played a moment ago.
      const history = (before.get(key) ?? []).filter(
        (entry) => entry.place === place && now - (entry.until ?? now) < 2 * timings.chunkKeepMs,
      )
      this.histories.set(key, history)
      const last = history.at(-1)
      const isOpen = last !== undefined && last.until === undefined
      const editedAt = this.soundEdits.editedAt(chain, at)
      const waits = isBehind(at, passage)
      // A bus is edited all the time, mostly elsewhere in the song.
      const isSame = last?.sig === sig && (chain.bus !== undefined || editedAt === undefined)
      if (waits) loop.schedule()
      if (isOpen && isSame && !waits) return undefined
      // What Live didn't tell of as an edit may have begun before it told.
      if (isOpen) last.until = editedAt ?? now - timings.steadyMs
      if (waits) {
        // What holds next began no earlier than now.
        if (!last)
          this.histories.set(key, [{ sig, place, since: now, tempo, margin: 0, until: now }])
        return undefined
      }
      const margin = remote > (last?.since ?? 0) ? timings.steadyMs : 0
      const isOwn = margin === 0 && local > (last?.since ?? 0) && local <= now
      const since = isOwn && (isOpen || !last) ? local : now
      const entry = { sig, place, since, tempo, margin }
      this.histories.set(key, [...history.slice(-ENTRIES_KEPT), entry])
      return last?.sig === sig ? undefined : last
    }

    if (this.parts.size > MOST_KEYS) this.parts.clear()
    for (const at of stepsAt(this.scope, trackId, unitId)) {
      const { one, step } = at
      if (one.along) {
        const changed = passagesOf(one.clip, one.playback).filter((passage) =>
          note(at, passageSig(one, step, passage.k), passage),
        )
        if (changed.length > 0)
          journal.event(
            `${where(one.clip.id)}: what arrives after ${where(unitId)} changed over ${changed.length} of its passages`,
          )
        continue
      }
      this.noteParts(chain, at, note(at, step.sig))
    }
  }

  /** `old` is what a new fingerprint replaced: the journal tells which part of it changed. */
  private noteParts(chain: OkLiveChain, at: ClipStep, old: SigEntry | undefined): void {
    const { one, step } = at
    const { journal, where } = this.scope
    const key = keyOf(at)
    const before = this.parts.get(key)
    if (before && !old) return
    const upTo = step.index + 1
    const keys = chain.units.slice(0, upTo).map((unit) => unit.key)
    const parts = {
      keys,
      drives: JSON.stringify(one.parts.drives.slice(0, upTo)),
      clip: one.parts.clip,
    }
    this.parts.set(key, parts)
    if (!old || !before) return
    journal.event(
      `${where(one.clip.id)}: its fingerprint after ${where(step.deviceId)} changed (${whatChanged(chain, before, parts)}): ${shortSig(old.sig)} to ${shortSig(step.sig)}, margin ${this.of(at).at(-1)!.margin} ms`,
    )
  }
}

const keyOf = ({ one, step }: ClipStep, k = 0): string =>
  `${one.clip.id}|${step.deviceId}${one.along ? `|${k}` : ''}`
