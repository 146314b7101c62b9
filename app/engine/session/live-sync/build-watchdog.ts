// The settings watchdog's hooks into the other workers.
import type { SyncContext } from '../../context/index.ts'
import { Watchdog } from '../../watchdog/index.ts'
import type { WatchdogHooks } from '../../watchdog/index.ts'
import type { LiveSyncOptions } from './options.ts'
import type { Run, Workers } from './workers.ts'

export function buildWatchdog(
  ctx: SyncContext,
  workers: Workers,
  run: Run,
  { watchdog, files, clipEnvelopesKept }: LiveSyncOptions,
): Watchdog | undefined {
  if (!watchdog) return undefined
  const { client } = ctx
  const hooks: WatchdogHooks = {
    idle: () => workers.reconciler.planIdle && !workers.samples.busyBeyondSlow(),
    dirty: (docId) => workers.replan(docId),
    // Seen to differ, a change that waits for the folder would be given the others' older copy.
    sharing: (liveId) =>
      workers.capture.sharing(liveId) || run.folder.unshared().includes(ctx.ids.toDoc(liveId)),
    advertise: () => workers.capture.advertise(),
    sent: (docId) => workers.capture.rackRecheck(docId),
    report: (report) => run.emit('watchdog', report),
    apart: () => workers.content.apartRacks(),
    ...(files && { shareFile: (path) => files.share(path), fetchFile: (ref) => files.fetch(ref) }),
    ...(clipEnvelopesKept && { clipEnvelopesKept }),
    record(docId, props) {
      if (!ctx.status.ready || client.role === 'viewer') return 'later'
      if (!client.confirmedDoc.has(docId)) return 'gone'
      if (!workers.returning.ready) return 'later'
      workers.returning.mergeRead(docId, props)
      workers.replan(docId)
      return 'merged'
    },
    recordOpen: (docId) =>
      workers.conflicts
        .list()
        .some(
          ({ id, status, mine }) =>
            status === 'open' && mine && client.doc.get(id)?.props.target === docId,
        ),
  }
  return new Watchdog(ctx, workers.presets, workers.samples, hooks, watchdog)
}
