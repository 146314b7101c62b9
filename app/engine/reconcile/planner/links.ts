// Tracks that share a link token in the document are linked in Live.
import type { DocNode } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import type { LinkCommand } from '../../live/index.ts'
import { planned } from './plan-result.ts'
import type { PlannedCommand } from './plan-result.ts'
import type { Planning } from './planning.ts'

const LINK_KEY = 'link'

/** Equal for two commands that ask the same. */
export const linkSignature = ({ ids, token }: Pick<LinkCommand, 'ids' | 'token'>): string =>
  JSON.stringify([ids.toSorted(), token])

export function linkCommands(p: Planning): PlannedCommand[] {
  const tokenHere = (id: string): string => textProp(p.shadow.get(id), LINK_KEY) ?? ''
  const isHere = (id: string): boolean =>
    !p.deleting.has(id) && p.shadow.prop(id, LINK_KEY) !== undefined
  const liveId = ({ id }: DocNode): string => p.ids.toLive(id)
  const linkedHere = Map.groupBy(
    (p.shadow.orders.get('tracks') ?? []).filter((id) => tokenHere(id) && isHere(id)),
    tokenHere,
  )

  const tracks = p.tracks.filter(({ props }) => props.kind !== 'group')
  const links = Map.groupBy(tracks, (track) => textProp(track, LINK_KEY) ?? '')
  for (const [token, members] of links) if (token === '' || members.length < 2) links.delete(token)
  // Linked in Live, and not in the document.
  const strays = tracks
    .filter((track) => !links.has(textProp(track, LINK_KEY) ?? ''))
    .map(liveId)
    .filter((id) => isHere(id) && (linkedHere.get(tokenHere(id))?.length ?? 0) > 1)

  const commands: LinkCommand[] = []
  for (const [token, members] of p.deps.linksLimited ? [] : links) {
    const ids = members.map(liveId)
    const present = linkedHere.get(token) ?? []
    const isLinked =
      ids.every((id) => present.includes(id)) &&
      present.every((id) => ids.includes(id) || strays.includes(id))
    if (!isLinked && ids.every(isHere)) commands.push({ c: 'link', ids, token })
  }
  if (strays.length > 0) commands.push({ c: 'link', ids: strays, token: null })
  return commands
    .filter((command) => !p.deps.linkRefused?.has(linkSignature(command)))
    .map((command) => planned(p.ids.toDoc(command.ids[0]!), command))
}
