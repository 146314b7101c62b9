// Builds the parts of one Reconciler, each from those before it.
import { TimerScope } from '@vantoro/core'
import type { DocOp, Json } from '@vantoro/core'
import type { SyncContext } from '../context/index.ts'
import { ActivityReporter } from './activity.ts'
import { ChainEdits } from './corrections/chain-edits.ts'
import { CrossedTime } from './corrections/crossed-time.ts'
import type { LiveSight } from './corrections/live-sight.ts'
import { CutEdits } from './corrections/cut-edits.ts'
import { FormerKnobs } from './corrections/former-knobs.ts'
import { NoteCorrections } from './corrections/note-corrections.ts'
import { RunningTakes } from './corrections/running-takes.ts'
import { SongPlaces } from './corrections/song-places.ts'
import { ValueCorrections } from './corrections/value-corrections.ts'
import { ValueRechecks } from './corrections/value-rechecks.ts'
import { DirtySet } from './dirty-set.ts'
import { DocChanges } from './doc-changes.ts'
import { RefusedCuts } from './corrections/refused-cuts.ts'
import { DroppedOps } from './dropped-ops.ts'
import { standsInLive } from './lookups.ts'
import type { Managers, ReconcilerEvents, ReconcilerOptions } from './options.ts'
import type { PlanDeps } from './planner/index.ts'
import { CommandResults } from './results/command-results.ts'
import { ContentResults } from './results/content-results.ts'
import { OrderChecks } from './results/order-checks.ts'
import { PluginSounds } from './results/plugin-sounds.ts'
import { Refusals } from './results/refusals.ts'
import { Successes } from './results/successes.ts'
import { BatchSender } from './run/batch-sender.ts'
import { InFlight } from './run/batches.ts'
import { KnobWriters } from './run/knob-writers.ts'
import { RunPlanner } from './run/run-planner.ts'
import { RunLoop } from './run/run-loop.ts'
import { TrackSettling } from './run/track-settling.ts'
import { WriteJournal } from './run/write-journal.ts'
import { Dependents } from './waits/dependents.ts'
import { FilelessClips } from './waits/fileless-clips.ts'
import { MissingPlugins } from './waits/missing-plugins.ts'
import { PauseWaits } from './waits/pause-waits.ts'
import { Retries } from './waits/retries.ts'
import { RoutingWaits } from './waits/routing-waits.ts'
import { WaitingSets } from './waits/waiting-sets.ts'

/** What the parts ask of the Reconciler that holds them. */
export interface Owner {
  idle(): boolean
  planDeps(): Partial<PlanDeps>
  deviceMade(docId: string): void
  heldBack(docId: string, key: string): Json | undefined
}

export function buildParts(
  ctx: SyncContext,
  managers: Managers,
  events: ReconcilerEvents,
  options: ReconcilerOptions,
  owner: Owner,
) {
  const clock = new TimerScope(ctx.clock)
  const dirty = new DirtySet(clock, ctx.failed, () => {
    changes.reviewDeletes()
    loop.run()
  })
  const base = { clock, dirty, managers, events }

  const pause = new PauseWaits(ctx, clock, dirty, (count) => events.pauseWait(count), options.pause)
  const waits = {
    pause,
    waiting: new WaitingSets(ctx, dirty),
    dependents: new Dependents(ctx, clock, dirty),
    retries: new Retries(ctx, clock, dirty),
    missingPlugins: new MissingPlugins(ctx, clock, dirty, pause.gate, options),
    fileless: new FilelessClips(ctx, clock),
    routing: new RoutingWaits(ctx, clock, dirty, () => owner.idle(), options.routeSayMs),
  }
  const rechecks = new ValueRechecks(ctx, clock, dirty, options.edgeRecheckMs)
  const writes = {
    inFlight: new InFlight(ctx.ids, (beganAt) => places.noteShown(beganAt)),
    journal: new WriteJournal(ctx, clock, managers),
    settling: new TrackSettling(ctx, clock),
    sounds: new PluginSounds(ctx, clock, dirty, managers.plugins),
    refusals: new Refusals(ctx, clock, waits),
    orders: new OrderChecks(ctx, dirty),
    notes: new NoteCorrections(ctx, dirty),
    values: new ValueCorrections(ctx, rechecks, managers.presets),
    formerKnobs: new FormerKnobs(ctx),
    knobWriters: new KnobWriters(ctx, managers.presets),
  }
  const shared = { ...base, ...waits, ...writes }

  const changes = new DocChanges(ctx, shared)
  const submit = (ops: DocOp[]): void => changes.submitOwn(ops)
  const sight: LiveSight = {
    isBehind: (docId) => {
      const isOnItsWay =
        dirty.has(docId) || writes.inFlight.isUnanswered(docId) || waits.waiting.has('lane', docId)
      const clip = ctx.client.doc.get(docId)
      return isOnItsWay && clip !== undefined && !standsInLive(ctx, clip)
    },
    awaited: () => managers.samples.waiters(),
    isStretched: (docId) => owner.heldBack(docId, 'warps') !== undefined,
    isWriting: () => ctx.bridge.isApplying,
    answeredAt: () => ctx.bridge.appliedAt,
    submitSoon: (ops) => void clock.after(0, () => submit(ops)),
  }
  const takes = new RunningTakes(ctx, clock, {
    submitFor: (take, ops) => {
      // No decision: the session refuses those while somebody else moves a fader of the track.
      cutEdits.submitFor(take, ops, 'edit')
      for (const { id } of ops) dirty.mark(id)
      dirty.soon()
    },
    moved: (move) => events.takeMoved(move),
  })
  const places = new SongPlaces(ctx, clock, sight, takes)
  const crossedTime = new CrossedTime(ctx, clock, places)
  const cutEdits = new CutEdits(ctx, clock, sight)
  const refusedCuts = new RefusedCuts(ctx, clock, cutEdits, crossedTime)
  const contents = new ContentResults(ctx, shared)
  const successes = new Successes(ctx, {
    ...shared,
    contents,
    samples: managers.samples,
    deviceMade: (docId) => owner.deviceMade(docId),
  })
  const results = new CommandResults(ctx, {
    ...shared,
    contents,
    successes,
    changes,
  })
  const planner = new RunPlanner(ctx, {
    ...shared,
    moreDeps: () => ({
      staysForTake: places.staysForTake,
      cutUntold: (docId) => waits.retries.cutUntold(docId),
      formerKnob: (docId, key) => writes.formerKnobs.isDue(docId, key),
      nestedLayout: (...knob) => writes.knobWriters.listsAlike(...knob),
      ...writes.refusals.planDeps(),
      ...owner.planDeps(),
    }),
  })
  const loop: RunLoop = new RunLoop(ctx, {
    ...shared,
    planner,
    sender: new BatchSender(ctx, { ...shared, results }),
    applied: (stats) => events.applied(stats),
  })
  return {
    ...shared,
    changes,
    sight,
    loop,
    chainEdits: new ChainEdits(ctx, clock, submit),
    crossedTime,
    refusedCuts,
    places,
    takes,
    cutEdits,
    dropped: new DroppedOps(ctx, clock, dirty, rechecks, events, changes, crossedTime, refusedCuts),
    activity: new ActivityReporter(ctx, (activity) => events.activity(activity)),
  }
}
