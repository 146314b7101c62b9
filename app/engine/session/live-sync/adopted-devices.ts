// Most devices of an adopted Set keep their contents: Live has them, and loading the session's would take
// long. These are the ones that are given the session's all the same.
import { NO_CHAIN } from '@vantoro/core'
import {
  CONTENTS,
  fileHash,
  heldPreset,
  innerSlot,
  isEmptyRack,
  isOfLackingChain,
  textProp,
} from '../../context/index.ts'
import type { PluginStateManager, PresetRecords, SyncContext } from '../../context/index.ts'
import { liveMaxRacksReady } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { innerSoundsOf, isPluginDevice } from '../../render/index.ts'
import { slotKey } from '../../return/index.ts'

type Context = Pick<SyncContext, 'bridge' | 'client' | 'shadow' | 'ids'>

/** Has the first plan load their contents. */
export function reloadAdopted(
  { bridge, client, shadow, ids }: Context,
  records: PresetRecords,
): void {
  const { doc } = client
  for (const node of doc.all()) {
    const { id, type, parent, props } = node
    const live = type === 'device' && fileHash(props.preset) && shadow.get(ids.toLive(id))
    if (!live) continue
    // Outside the tracks no watchdog heals unknown contents later.
    const isUnhealed = doc.get(parent!)?.type !== 'track' && !heldPreset(records, node).isKnown
    const isPart = records.partialOf(id) !== null
    const digest = textProp(live, CONTENTS)
    const isOther =
      hasOtherChains(live, props) || (digest !== undefined && records.holdsOther(node, digest))
    if (!isUnhealed && !isPart && !isEmptyRack(live.props) && !isOther) continue
    // The script may have been updated since, and load what it left out.
    const isDue = isPart && liveMaxRacksReady(bridge.welcome)
    // A load costs the device its automation, so what it still holds isn't loaded again.
    const held = isDue ? null : records.heldBefore(id, digest ?? '')
    records.noteLoaded(id, held)
  }
}

/**
 * A plug-in whose maker left before sharing its sound can't be given the session's. One in which another was picked
 * since the last run is made anew, or it would stay in this Live alone. `words` are those at that run's end.
 */
export function remakePicked(
  { client, shadow, ids, unpaired, folder }: SyncContext,
  words: ReadonlyMap<string, string>,
): void {
  for (const node of client.doc.all()) {
    if (!isPluginDevice(node) || fileHash(node.props.pluginState)) continue
    const live = shadow.get(ids.toLive(node.id))
    const [before, now] = [words.get(slotKey(node.id, 'sound')), live && textProp(live, '_pstate')]
    const isPicked = before !== undefined && now !== undefined && now !== before
    // Its maker's own is yet to be shared.
    if (!live || !isPicked || folder.isUnshared(node.id, 'sound')) continue
    ids.forgetLive(live.id)
    unpaired.add(live.id)
  }
}

/** No command adds a chain to a rack or deletes one, only its contents do. */
const hasOtherChains = (live: LiveNode, session: LiveNode['props']): boolean =>
  Object.keys(session).some((key) => {
    if (!key.endsWith(':name') || session[key] === null) return false
    if (session[key] === NO_CHAIN) return typeof live.props[key] === 'string'
    return isOfLackingChain(live.props, key)
  })

/**
 * What Live loads from a collaborator's copy of the Set comes without what its plug-ins hold. Where the session
 * hasn't got that either, the first sound that Live gives a plug-in is nobody's edit.
 */
export function noteFirstSounds(
  { client, clipsFromSession, clock }: SyncContext,
  isLoaded: (docId: string) => boolean = () => true,
): void {
  for (const node of client.doc.all()) {
    if (isPluginDevice(node) && !fileHash(node.props.pluginState) && isLoaded(node.id))
      clipsFromSession.set(node.id, clock.monotonic())
  }
}

/**
 * Before Live loads tracks from such a copy. The returned function is called once it is paired again, and has the
 * session's sounds loaded into the plug-ins that are new there.
 */
export function beforeTracksLoad(ctx: SyncContext, plugins: PluginStateManager): () => void {
  const liveId = (docId: string): string | undefined => ctx.shadow.get(ctx.ids.toLive(docId))?.id
  const devices = [...ctx.client.doc.all()].filter(({ type }) => type === 'device')
  const before = new Map(devices.map(({ id }) => [id, liveId(id)]))
  const isLoaded = (docId: string): boolean => {
    const now = liveId(docId)
    return now !== undefined && now !== before.get(docId)
  }
  return () => {
    for (const node of ctx.client.doc.all()) {
      const { id, type } = node
      if (type !== 'device' || !isLoaded(id)) continue
      const slots = [id, ...innerSoundsOf(node).map(({ path }) => innerSlot(id, path))]
      // Whose a state is stays known: one's own needs no sandbox.
      const authors = slots.map(
        (slot) => [slot, plugins.authoredOf(slot), plugins.lentOf(slot)] as const,
      )
      plugins.forget(id)
      for (const [slot, authored, lent] of authors)
        if (authored !== undefined)
          plugins.noteAuthored(slot, authored, { lent: lent === authored })
    }
    noteFirstSounds(ctx, isLoaded)
  }
}
