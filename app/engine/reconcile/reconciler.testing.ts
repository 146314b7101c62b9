// One Reconciler between a virtual Live and a real relay, and a collaborator who edits the document
// directly. Nothing is captured from Live, so only the Reconciler's own wake-ups move anything.
import assert from 'node:assert/strict'
import type { TestContext } from 'node:test'
import { Doc, SCHEMA, SONG_ID, keyBetween } from '@vantoro/core'
import type { DocOp, NodeType, Props, SyncClient } from '@vantoro/core'
import { steadyFolder } from '../context/folder-ledger.testing.ts'
import type { LiveOptions } from '../../../stand-ins/live/index.ts'
import { simulation } from '../../../test/world/index.ts'
import { BlobStates, LoopStates, PluginStates, Presets, Samples } from '../capture/index.ts'
import { SharedSwitches, createSharedState } from '../context/index.ts'
import type { Problem, SyncContext } from '../context/index.ts'
import { IdMap, LiveBridge, ParamRenames, Shadow, liveToDoc } from '../live/index.ts'
import type { CommandResult, LiveCommand } from '../live/index.ts'
import { RelayApi } from '../storage/index.ts'
import type { ReconcilerEvents, ReconcilerOptions } from './options.ts'
import { Reconciler } from './reconciler.ts'

interface RigOptions {
  live?: LiveOptions
  options?: ReconcilerOptions
  context?: Partial<SyncContext>
}

const nothing = (): void => {}

export async function rig(
  t: TestContext,
  { live: liveOptions, options, context }: RigOptions = {},
) {
  const sim = await simulation(t, { computers: { ben: { live: { tracks: 2, ...liveOptions } } } })
  const { clock, ben: computer } = sim
  const { live, log } = computer
  const { server, room, editorKey: key } = sim.relay.createSession()
  const join = async (name: string): Promise<SyncClient> => {
    const identity = { name, kind: 'live' } as const
    const api = new RelayApi(server, { computer })
    const client = api.syncClient({ room, key, identity, peer: `peer-${name}` })
    sim.defer(() => client.close())
    client.connect()
    await clock.finish(client.whenSynced())
    return client
  }

  const bridge = new LiveBridge({ computer })
  sim.defer(() => bridge.close())
  await clock.finish(bridge.connect())
  const shadow = Shadow.from(await clock.finish(bridge.snapshot()))
  const ids = new IdMap()
  const ann = await join('Ann')
  ann.submit(
    liveToDoc(shadow, ids, Doc.empty())
      .all()
      .map(({ id, type, parent, order, props }): DocOp =>
        ann.doc.has(id)
          ? { op: 'set', id, props }
          : { op: 'create', id, type, parent: parent!, order, props },
      ),
  )
  await clock.runAsync('5 s')
  const client = await join('Ben')

  const problems: Problem[] = []
  const notices: string[] = []
  const ctx: SyncContext = {
    ...createSharedState(),
    folder: steadyFolder((problem) => ctx.problem(problem)),
    computer,
    clock,
    bridge,
    client,
    shadow,
    ids,
    log,
    renames: new ParamRenames(),
    switches: new SharedSwitches(),
    submit: (op, kind) => void client.submit([op], { sync: kind === 'sync' }),
    problem: (problem) => void problems.push(problem),
    solved: () => {},
    notify: (text) => void notices.push(text),
    flash: t.mock.fn(),
    wroteInto: nothing,
    firstReadMine: nothing,
    outputLatency: () => 0,
    stepNow: () => (share) => share(),
    personAgo: () => null,
    handAgo: () => null,
    grabAgo: () => Infinity,
    building: () => false,
    broughtIn: () => true,
    builtAgo: () => undefined,
    madeInBuild: () => false,
    keepInside: () => null,
    contentsPreviewed: () => false,
    recordCarried: () => false,
    kept: () => false,
    pointsInLive: () => undefined,
    contentsGaveWay: nothing,
    capture: {
      awaitsCreate: () => false,
      contentsLoadEnded: nothing,
      contentsLoadedOver: nothing,
      contentsNoted: nothing,
      delaysLoad: () => false,
      sharing: () => false,
      soundTold: nothing,
      structureApplied: nothing,
    },
    ...context,
  }
  const samples = new Samples(ctx, undefined, {
    fetched: nothing,
    active: () => true,
    project: () => null,
    savingFirst: () => false,
  })
  const parts = [ctx, undefined, samples, computer.dataDir] as const
  const presets = new Presets(...parts)
  const plugins = new PluginStates(...parts)
  const blobs = new BlobStates(...parts)
  const loops = new LoopStates(...parts)
  const events = {
    activity: t.mock.fn<ReconcilerEvents['activity']>(),
    applied: t.mock.fn<ReconcilerEvents['applied']>(),
    madeMeanwhile: t.mock.fn<ReconcilerEvents['madeMeanwhile']>(),
    shareNew: t.mock.fn<ReconcilerEvents['shareNew']>(),
    blobRecheck: t.mock.fn<ReconcilerEvents['blobRecheck']>(),
    loopRecheck: t.mock.fn<ReconcilerEvents['loopRecheck']>(),
    pauseWait: t.mock.fn<ReconcilerEvents['pauseWait']>(),
    takeWait: t.mock.fn<ReconcilerEvents['takeWait']>(),
    takeMoved: t.mock.fn<ReconcilerEvents['takeMoved']>(),
  }
  const reconciler = new Reconciler(ctx, samples, presets, plugins, blobs, events, {
    loops,
    ...options,
  })
  sim.defer(() => reconciler.stop())
  client.on('change', (change) => reconciler.onDocChange(change))
  client.on('dropped', ({ dropped, ops }) => reconciler.onDropped(dropped, ops))
  bridge.on('changes', (changes) => void shadow.apply(changes))
  bridge.on('input', () => reconciler.inputChanged())
  ctx.status.ready = true

  /** Every request, with the times at which it left and was answered. */
  const requests: { commands: readonly LiveCommand[]; at: number; answeredAt?: number }[] = []
  const script = {
    /** Changes Live's result for a command; a throw loses the whole answer. */
    result: (_command: LiveCommand, result: CommandResult): CommandResult => result,
  }
  const apply = bridge.apply.bind(bridge)
  bridge.apply = async (commands) => {
    const request: (typeof requests)[number] = { commands, at: clock.monotonic() }
    requests.push(request)
    const { results, state } = await apply(commands)
    request.answeredAt = clock.monotonic()
    return { results: results.map((one, index) => script.result(commands[index]!, one)), state }
  }

  const edit = (op: DocOp): void => {
    const [result] = ann.submit([op])
    assert.equal(result?.status, 'applied', JSON.stringify(result))
  }
  const lastOrder = (parent: string, type: NodeType): string | null =>
    SCHEMA[type].ordered
      ? keyBetween(ann.doc.children(parent, type).at(-1)?.order ?? null, null)
      : null

  return {
    clock,
    live,
    ctx,
    client,
    reconciler,
    events,
    problems,
    notices,
    requests,
    script,
    samples,
    plugins,
    blobs,
    loops,
    logged: sim.logged,
    tracks: [...live.set.tree.order('tracks')] as [string, string],
    scenes: [...live.set.tree.order('scenes')] as [string, string, string],
    run: (time: number | string = '5 s') => clock.runAsync(time),
    /** What the collaborator does. */
    add: (type: NodeType, id: string, parent = SONG_ID, props: Props = {}) =>
      edit({ op: 'create', id, type, parent, order: lastOrder(parent, type), props }),
    set: (id: string, props: Props) => edit({ op: 'set', id, props }),
    remove: (id: string) => edit({ op: 'delete', id }),
    move: (id: string, parent: string) =>
      edit({ op: 'move', id, parent, order: lastOrder(parent, ann.doc.get(id)!.type) }),
    /** By Live's own tree, not by the mirror. */
    inLive: (id: string) => live.set.tree.get(id),
    sent: (kind?: string) =>
      requests.flatMap(({ commands }) => commands).filter(({ c }) => !kind || c === kind),
    codes: () => problems.map(({ code }) => code),
  }
}

export type Rig = Awaited<ReturnType<typeof rig>>

export const sessionClip = (scene: string): Props => ({
  view: 'session',
  kind: 'midi',
  scene,
  length: 4,
})
export const arrangementClip = (start: number): Props => ({
  view: 'arrangement',
  kind: 'midi',
  start,
  length: 4,
})
export const note = (start: number, duration = 1): Props => ({
  pitch: 60,
  start,
  duration,
  velocity: 100,
})
export const OPERATOR: Props = { kind: 'instrument', className: 'Operator', insertName: 'Operator' }
export const REVERB: Props = { kind: 'audio_effect', className: 'Reverb', insertName: 'Reverb' }
