// Builds the context of one run. Its functions reach workers that are built after it, and none of them
// is called before all are.
import { noopLogger } from '@vantoro/core'
import type { FlashTarget, SyncClient } from '@vantoro/core'
import { SharedSwitches, createSharedState } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { IdMap, ParamRenames, Shadow, TrackNames, paramMapResolver } from '../../live/index.ts'
import type { FlashItem, LiveBridge } from '../../live/index.ts'
import { carriedKey } from '../../return/index.ts'
import type { Notices } from './notices.ts'
import type { LiveSyncOptions } from './options.ts'
import { LiveOutputLatency } from './output-latency.ts'
import type { Run, Workers } from './workers.ts'

export function createContext(
  bridge: LiveBridge,
  client: SyncClient,
  options: LiveSyncOptions,
  notices: Notices,
  run: Run,
  workers: () => Workers,
): SyncContext {
  const { computer, logger: log = noopLogger, lanesLive } = options
  const { clock } = computer
  const shadow = new Shadow()
  const ids = new IdMap()
  const renames = options.paramRenames ?? new ParamRenames(null, log, clock)
  const liveNode = (docId: string) => shadow.get(ids.toLive(docId))
  ids.setParamMaps(paramMapResolver((docId) => client.doc.get(docId), liveNode, renames))
  ids.setTrackNames(new TrackNames(shadow))
  const latency = new LiveOutputLatency(
    () => bridge.welcome?.live.version,
    computer,
    (ms, path) => log.info("Live's audio output latency, from its log", { ms, path }),
  )
  return {
    ...createSharedState(),
    computer,
    clock,
    bridge,
    client,
    shadow,
    ids,
    renames,
    log,
    folder: run.folder,
    get capture() {
      return workers().capture
    },
    switches: new SharedSwitches(),
    ...(lanesLive && { lanesLive }),

    submit: (...args) => workers().gate.submit(...args),
    problem: (problem) => notices.problem(problem),
    solved: (problem) => notices.solved(problem),
    notify: (text, ofOthers) => notices.notify(text, ofOthers),
    flash: (by, targets) => {
      if (options.notifyInLive === false) return
      bridge.flash(
        by,
        targets.flatMap((target) => flashInLive(ids, target) ?? []),
      )
    },
    outputLatency: () => latency.get(),
    stepNow: () => {
      const [inStep, byHand] = [workers().undo.stepNow(), workers().build.handNow()]
      return (share) => inStep(() => byHand(share))
    },

    personAgo: () => workers().build.personAgo(),
    handAgo: () => workers().build.handAgo(),
    grabAgo: () => workers().build.grabAgo(),
    building: () => workers().build.active,
    broughtIn: () => !workers().build.active || workers().build.lastPass,
    builtAgo: () => workers().builtAgo(),
    madeInBuild: (docId) => workers().build.madeHere(docId),

    wroteInto: (writes) => {
      workers().conflicts.noteWritten(writes)
      workers().capture.noteWroteInside(writes)
    },
    keepInside: (docId, key, value) => workers().conflicts.keepInside(docId, key, value),
    contentsPreviewed: (docId) => workers().conflicts.contentsPreviewed(docId),
    recordCarried: (docId) => workers().conflicts.previewsOwn(docId, carriedKey),
    firstReadMine: (docId, props) => workers().firstReads.mergeAsMine(docId, props),
    kept: (docId, key) => workers().returning.kept.isKept(docId, key),
    pointsInLive: (docId) => run.pointsInLive(docId),
    contentsGaveWay: () => run.contentsGaveWay(),
  }
}

/** Null for a parameter that this Live's device lacks. */
function flashInLive(ids: IdMap, { id, kind, ref, index }: FlashTarget): FlashItem | null {
  const here =
    kind === 'param' && index !== undefined ? (ids.paramMap(id)?.toLive(index) ?? index) : index
  if (here === -1) return null
  return {
    id: ids.toLive(id),
    kind,
    ...(ref !== undefined && {
      ref: kind === 'lane' ? ids.target(ref, 'toLive') : ids.toLive(ref),
    }),
    ...(here !== undefined && { index: here }),
  }
}
