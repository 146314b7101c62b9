// What the workers do at each stage of a pairing.
import type { SyncContext } from '../../context/index.ts'
import { docIdOfLive } from '../../live/index.ts'
import { missingFiles } from '../../storage/index.ts'
import type { PairedSet, PairingHooks } from '../pairing/index.ts'
import { remakePicked } from './adopted-devices.ts'
import type { LiveSyncOptions } from './options.ts'
import type { Run, Workers } from './workers.ts'

export function pairingHooks(
  ctx: SyncContext,
  workers: Workers,
  set: PairedSet,
  run: Run,
  { take }: LiveSyncOptions,
  lastWords: () => ReadonlyMap<string, string>,
): PairingHooks {
  const { client, shadow, ids } = ctx
  const { samples, plugins, capture, reconciler, presence } = workers
  return {
    unpaired: () => run.folder.liveLost(),
    liveSeen() {
      const { instance, set: open } = ctx.bridge.welcome ?? {}
      run.folder.liveSeen({
        ...(instance && { instance }),
        ...(open?.path && { set: open.path }),
        ...(open?.room && { mark: open.room }),
      })
    },
    returning: (stage) => run.emit('returning', { stage }),
    focusRead(focus) {
      capture.focusRead(focus)
      workers.watchdog?.onFocus(focus)
      workers.devices.onFocus(focus)
    },
    upload: () => capture.uploadAll(),
    uploadDoc(doc) {
      run.folder.owed.oweAll(doc)
      return capture.uploadDoc(doc)
    },
    adopted() {
      remakePicked(ctx, lastWords())
      workers.beginBuild()
    },
    paired(shared) {
      if (!shared) {
        const unnamed = missingFiles(shadow.exceptNotes(), client.doc, (node) =>
          docIdOfLive(ids, node),
        )
        for (const [docId, path] of unnamed) samples.share(docId, path)
      }
      samples.ofSession.check()
      samples.checkOffline()
      samples.watchEdited()
      capture.watchContents()
      if (!shared && !take) capture.growParamsAll()
      plugins.attach(client.room?.id ?? '', set.instance)
      plugins.prune((docId) => client.doc.has(docId))
      workers.tracksLoaded?.()
      workers.tracksLoaded = undefined
      capture.watchSounds()
    },
    ready(adopted) {
      capture.shareWaiting()
      samples.settleLostTakes()
      workers.render.paired()
      workers.effects.paired()
      workers.content.paired()
      presence.paired()
      set.mark()
      run.emit('live', 'connected')
      run.emit('ready', { adopted, nodes: shadow.nodes.size })
      followSetPath(set, run)
      reconciler.soon(0)
      workers.watchdog?.start()
    },
    paused(change) {
      // In a Set that its person keeps, what waits may still be shared once they sync again.
      if (!change.kept) run.folder.clear()
      run.emit('setChanged', change)
    },
    reloaded(path, writtenAt) {
      workers.reset(writtenAt)
      run.emit('reloaded', path === undefined ? {} : { path })
    },
  }
}

export function followSetPath(set: PairedSet, run: Run): void {
  const path = set.followPath()
  if (path !== undefined) run.emit('setSaved', { path })
}
