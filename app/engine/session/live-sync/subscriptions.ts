// Which worker hears which event of the session and of Live. Listeners run in the order in which they
// were added, and the workers rely on this order.
import { SONG_ID, nodePath } from '@vantoro/core'
import type { Cancel, Doc, DocChange, DocNode, SyncChange, SyncEvents } from '@vantoro/core'
import { fileHash } from '../../context/index.ts'
import type { Problem, SyncContext } from '../../context/index.ts'
import { missingFiles } from '../../storage/index.ts'
import { JustPlaced } from './just-placed.ts'
import type { Run, Workers } from './workers.ts'

const CLIP_SETTINGS_NOT_APPLIED =
  'A collaborator changed Sample-box settings of an audio clip (Preserve, grain size, HiQ...) that ' +
  "this Live can't apply: Vantoro's in-Live module for them isn't running here (see " +
  'docs/CLIP-SETTINGS-RE.md)'

/** From the start on: what others changed while this person was away comes before any worker listens. */
export const tellOfClipSettings = ({ bridge, client, problem }: SyncContext): Cancel =>
  client.on('change', ({ origin, changes }) => {
    if (origin === 'local' || bridge.welcome?.clipSettings !== false) return
    if (!changes.some(isClipSettingChanged)) return
    problem({ nodeId: '', code: 'clipset_native', message: CLIP_SETTINGS_NOT_APPLIED })
  })

export function subscribeWorkers(ctx: SyncContext, workers: Workers, run: Run): Cancel[] {
  const { client, bridge } = ctx
  const { samples, presets, capture, build, reconciler, presence, owedLoops } = workers
  const { conflicts, returning } = workers
  let peerCount = 0
  const placed = new JustPlaced(ctx.clock)
  /** The clips that others have already heard with another file than now. */
  const heard = new Set<string>()
  const recorded = (target: string) => ({ target, record: conflicts.recordFor(target) })
  client.setUnshared(() => ({
    versions: conflicts.unplayed(),
    objects: [
      ...[...run.folder.unshared(), ...unsharedTakes(ctx, run, heard)].map(recorded),
      ...placed.ids().map((target) => ({ ...recorded(target), withParent: true })),
    ],
  }))
  return [
    () => client.setUnshared(null),
    client.on('change', (change) => placed.note(change, client.doc)),
    client.on('change', ({ changes }) => {
      for (const change of changes) {
        const before = change.kind === 'set' && change.key === 'file' && fileHash(change.prev)
        if (before && !run.folder.owed.arriving(before)) heard.add(change.id)
      }
    }),
    client.on('change', (change) => {
      for (const clip of placed.elsewhere(change, ctx)) ctx.problem(slotTaken(clip, client.doc))
    }),
    client.on('batch', ({ ops }, own) => own && placed.noteShared(ops)),
    client.on('change', ({ changes }) => {
      const { kept } = returning
      if (kept.keeping && !run.returnPending() && changes.some(({ kind }) => kind === 'delete'))
        kept.ungone()
    }),
    client.on('change', (change) => owedLoops.onDocChange(change)),
    client.on('change', (change) => presets.onDocChange(change)),
    client.on('change', (change) => samples.onDocChange(change)),
    client.on('batch', (batch) => samples.ofSession.onBatch(batch)),
    client.on('change', (change) => capture.onDocChange(change)),
    client.on('change', (change) => forgetDeletedDevices(change, workers)),
    client.on('change', ({ origin, changes }) => {
      if (origin === 'local' && changes.some(isNewClip)) capture.clipShared()
    }),
    client.on('change', (change) => reconciler.onDocChange(change)),
    client.on('dropped', ({ dropped, ops }) => reconciler.onDropped(dropped, ops)),
    client.on('batch', (_, own) => own && reconciler.noteAnswer()),
    client.on('mergeTaken', (taken) => reconciler.noteMissed(taken, client.confirmedDoc)),
    client.on('idle', () => reconciler.noteAnswer()),
    client.on('rejected', (rejected) => {
      if (!reconciler.noteRejected(rejected.ops)) ctx.problem(problemOf(rejected))
    }),

    bridge.on('changes', (changes) => capture.onLiveChanges(changes)),
    bridge.on('changes', ({ focus }) => focus && presence.onOwnFocus()),
    client.on('change', (change) => workers.watchdog?.onDocChange(change)),
    bridge.on('changes', (changes) => workers.watchdog?.onLiveChanges(changes)),
    bridge.on('edition', () => reconciler.retryLimited()),
    bridge.on('input', () => reconciler.inputChanged()),
    bridge.on('input', () => build.notePerson()),
    bridge.on('input', () => capture.heardInput()),
    bridge.on('hist', (history) => capture.heardHistory(history)),
    bridge.on('disconnected', () => reconciler.inputChanged()),

    client.on('peers', (peers) => presence.onPeers(peers)),
    client.on('peers', (peers) => workers.watchdog?.onPeers(peers)),
    client.on('peers', (peers) => workers.resync.onPeers(peers)),
    workers.render.attach(),
    workers.devices.attach(),
    workers.effects.attach(),
    workers.notesIn.attach(),
    workers.content.attach(),
    workers.shares.attach(),
    workers.lend.attach(),
    client.on('status', (status) => presence.onStatus(status)),
    client.on('synced', () => {
      samples.ofSession.check()
      samples.retryNow()
    }),
    client.on('peers', ({ length }) => {
      // Whoever just came may have a file that nobody else has.
      if (length > peerCount) samples.retryNow()
      if (length < peerCount) reconciler.wakeLayouts()
      peerCount = length
    }),
  ]
}

/** The first value is what a Live gave the clip: nobody changed that. */
const isClipSettingChanged = (change: DocChange): boolean =>
  change.kind === 'set' && change.key.startsWith('ws:') && change.prev !== undefined

const isNewClip = (change: DocChange): boolean =>
  change.kind === 'create' && change.node.type === 'clip'

function forgetDeletedDevices(
  { changes }: SyncChange,
  { plugins, presets, blobs, loops }: Workers,
): void {
  for (const change of changes) {
    if (change.kind !== 'delete' || change.node.type !== 'device') continue
    for (const manager of [plugins, presets, blobs, loops]) manager.forget(change.node.id)
  }
}

function slotTaken({ id, props }: DocNode, doc: Doc): Problem {
  const scene = doc.children(SONG_ID, 'scene').findIndex((one) => one.id === props.scene) + 1
  const message = `Two people put a clip into one slot at once: ${nodePath(doc, id)} is in scene ${scene} now`
  return { nodeId: id, code: 'made_way', message }
}

function problemOf({ code, message }: SyncEvents['rejected'][0]): Problem {
  if (code === 'too_large') {
    const told = `${message} What you add now stays in your Live without being shared.`
    return { nodeId: '', code, message: told }
  }
  const told =
    code === 'stale_base'
      ? 'Somebody else is changing the same right now. Decide again under Conflicts.'
      : `The session server didn't take a change of yours (${message}).`
  return { nodeId: '', code: 'rejected', message: told }
}

/**
 * The clips that are being recorded here, or whose file has yet to reach the relay, and first their tracks,
 * whose devices they need. Others don't see these clips, and may delete a track or scene that looks empty to
 * them.
 */
function unsharedTakes(
  { client: { doc }, clipsMadeHere, shadow, ids }: SyncContext,
  { folder: { owed } }: Pick<Run, 'folder'>,
  heard: ReadonlySet<string>,
): string[] {
  const clips = [...clipsMadeHere.difference(heard)].filter((id) => {
    const live = shadow.get(ids.toLive(id))
    if (!live) return false
    if (live.props._recording === true || missingFiles([live], doc, () => id).length > 0)
      return true
    const file = fileHash(doc.get(id)?.props.file)
    return file !== null && owed.arriving(file)
  })
  return [...new Set(clips.flatMap((id) => doc.get(id)?.parent ?? [])), ...clips]
}
