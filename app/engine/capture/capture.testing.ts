// A `Capture` with the real document, mirror and managers, and without a Live or a relay: a test says
// what Live reports, ends the exports by hand, and reads what was submitted.
import assert from 'node:assert/strict'
import type { TestContext } from 'node:test'
import { Doc, SCHEMA, keyBetween, noopLogger } from '@vantoro/core'
import type { DocOp, FileRef, Focus, NodeType, OpKind, Props, SyncClient } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { steadyFolder } from '../context/folder-ledger.testing.ts'
import { SharedSwitches, createSharedState } from '../context/index.ts'
import type { FolderLedgerPort, Problem, SyncContext, UploadHooks } from '../context/index.ts'
import { IdMap, ParamRenames, SCRIPT_FEATURES, Shadow } from '../live/index.ts'
import { paramMapResolver, thisComputer } from '../live/index.ts'
import type { LiveBridge, LiveChanges, LiveNode, LiveUpsert } from '../live/index.ts'
import type { FileSync } from '../storage/index.ts'
import { temporaryFolder } from '../temporary-folder.testing.ts'
import { Capture } from './capture.ts'
import { BlobStates, GrooveFiles, LoopStates, PluginStates, Presets } from './contents/index.ts'
import { Samples } from './samples/samples.ts'

export interface Submitted {
  op: DocOp
  kind: OpKind
  making: readonly string[] | undefined
  theirs: boolean | undefined
  inside: readonly string[] | undefined
}

/** A `prepare` of a manager that is under way. */
export interface Export {
  liveId: string
  at: number
  upload: UploadHooks
  /** With what the manager made, or with an error. */
  end: (result: object) => Promise<void>
}

export const fileRef = (digit: number): FileRef => ({
  sha256: String(digit).repeat(64),
  name: `file ${digit}.bin`,
  size: digit,
})

export const knobs = (...names: string[]): Props[] => names.map((n) => ({ n, min: 0, max: 1 }))

export function captureRig(t: TestContext, folder?: Partial<FolderLedgerPort>) {
  const clock = new ManualClock()
  const dir = temporaryFolder(t)
  const doc = Doc.empty()
  const shadow = new Shadow()
  const ids = new IdMap()
  const renames = new ParamRenames()
  ids.setParamMaps(
    paramMapResolver(
      (id) => doc.get(id),
      (id) => shadow.get(ids.toLive(id)),
      renames,
    ),
  )
  for (const { id, type, parent } of doc.all()) shadow.upsert({ id, type, parent, props: {} })

  /** What the rest of the engine would answer. */
  const world = {
    building: false,
    personAgo: 0,
    hand: false,
    reloadMoved: false,
    previewed: false,
    recordCarried: false,
    takes: false,
    keepInside: null as ReturnType<SyncContext['keepInside']>,
    input: { says: true, busy: true, held: false, front: true },
  }
  const submitted: Submitted[] = []
  const problems: Problem[] = []
  const solved: Problem[] = []
  const notices: string[] = []
  const mineFirst: Props[] = []
  const dirty: { id: string; at: number }[] = []
  const runs: (number | undefined)[] = []
  const exports: Export[] = []
  const client = {
    confirmedDoc: doc,
    doc,
    role: 'editor',
    clientId: 'client-1',
    peers: [],
    focus: null as Focus | null,
    setFocus: (focus: Focus | null) => (client.focus = focus),
    toRelayTime: (ms: number) => ms + 1000,
    holds: () => [],
    holdsTouchedBy: () => [],
    submit: (ops: DocOp[]) => ops.map((op) => doc.apply(op)),
  }
  const flags = {
    export: true,
    import: true,
    pstate: true,
    blobs: true,
    looper: true,
    grooveFiles: true,
  }
  const welcome = {
    features: [...SCRIPT_FEATURES] as string[],
    devices: { state: 'ready', ...flags },
    live: { version: '12.3' },
    set: {},
    instance: 'run-1',
    input: world.input,
  }
  const ctx: SyncContext = {
    ...createSharedState(),
    computer: thisComputer({ clock }),
    clock,
    bridge: { welcome, heardAll: async () => true } as unknown as LiveBridge,
    client: client as unknown as SyncClient,
    shadow,
    ids,
    renames,
    log: noopLogger,
    switches: new SharedSwitches(),
    folder: { ...steadyFolder((problem) => ctx.problem(problem)), ...folder },
    submit(op, kind = 'edit', making, theirs, inside) {
      submitted.push({ op: structuredClone(op), kind, making, theirs, inside })
      const result = doc.apply(op)
      if (result.status === 'dropped') problems.push({ code: 'dropped', message: result.reason })
    },
    problem: (problem) => problems.push(problem),
    solved: (problem) => solved.push(problem),
    notify: (text) => notices.push(text),
    flash: () => {},
    outputLatency: () => 20.4,
    stepNow: () => (share) => share(),
    personAgo: () => world.personAgo,
    handAgo: () => (world.hand ? 0 : 60_000),
    grabAgo: () => 1500,
    building: () => world.building,
    broughtIn: () => !world.building,
    builtAgo: () => undefined,
    madeInBuild: () => false,
    wroteInto: () => {},
    keepInside: () => world.keepInside,
    contentsPreviewed: () => world.previewed,
    recordCarried: () => world.recordCarried,
    firstReadMine: (_, props) => mineFirst.push(props),
    kept: () => false,
    pointsInLive: () => undefined,
    contentsGaveWay: () => {},
    get capture() {
      return capture
    },
  }
  ctx.status.ready = true

  const files = { localPath: () => null } as unknown as FileSync
  const samples = new Samples(ctx, undefined, {
    fetched() {},
    active: () => true,
    project: () => null,
    savingFirst: () => false,
  })
  const presets = new Presets(ctx, files, samples, dir)
  const plugins = new PluginStates(ctx, files, samples, dir)
  const blobs = new BlobStates(ctx, files, samples, dir)
  const loops = new LoopStates(ctx, files, samples, dir)
  const grooves = new GrooveFiles(ctx, files, samples, dir)
  const prepare = ({ id }: LiveNode, _: unknown, upload: UploadHooks) =>
    new Promise((resolve, reject) => {
      const end = (result: object): Promise<void> => {
        if (result instanceof Error) reject(result)
        else resolve(result)
        return clock.runAsync(0)
      }
      exports.push({ liveId: id, at: clock.monotonic(), upload, end })
    })
  for (const manager of [presets, plugins, blobs, loops, grooves])
    Object.assign(manager, { prepare })

  const hooks = {
    dirty: (id: string) => void dirty.push({ id, at: clock.monotonic() }),
    soon: (ms?: number) => void runs.push(ms),
    deletedBySession: () => false,
    submitOwn() {},
    reloadMoved: () => world.reloadMoved,
  }
  const options = { loops, grooves, takes: () => world.takes }
  const capture = new Capture(ctx, samples, presets, plugins, blobs, hooks, undefined, options)
  t.after(() => {
    capture.stop()
    assert.equal(clock.pending, 0, 'timers are left after the stop')
    assert.deepEqual(
      problems.filter(({ code }) => code === 'dropped'),
      [],
    )
  })

  const batch = (changes: Partial<LiveChanges>): void =>
    capture.onLiveChanges({ upserts: [], deletes: [], orders: {}, ...changes })
  const upsert = (id: string, props: Props): LiveUpsert => ({ ...shadow.get(id)!, props })

  /** A node of the session that Live doesn't have. */
  function inSession(id: string, type: NodeType, parent: string, props: Props): void {
    const last = doc.children(parent, type).at(-1)?.order ?? null
    const order = SCHEMA[type].ordered ? { order: keyBetween(last, null) } : {}
    const result = doc.apply({ op: 'create', id, type, parent, props, ...order })
    assert.equal(result.status === 'dropped' && result.reason, false)
  }

  /** An object that the session and Live have alike; `here` is what only Live says of it. */
  function both(id: string, type: NodeType, parent: string, props: Props, here: Props = {}): void {
    inSession(id, type, parent, props)
    shadow.upsert({ id, type, parent, props: { ...props, ...here } })
  }
  both('midi', 'track', 'song', { kind: 'midi', name: '1-MIDI', nameOwn: '', volume: 0.5 })
  both('audio', 'track', 'song', { kind: 'audio', name: '2-Audio', nameOwn: '' })

  return {
    capture,
    ctx,
    client,
    welcome,
    clock,
    dir,
    doc,
    shadow,
    ids,
    world,
    presets,
    plugins,
    blobs,
    loops,
    submitted,
    problems,
    solved,
    notices,
    mineFirst,
    dirty,
    runs,
    exports,
    batch,
    upsert,
    inSession,
    both,
    report: (id: string, props: Props): void => batch({ upserts: [upsert(id, props)] }),
    /** The person adds an object in Live. */
    add: (id: string, type: NodeType, parent: string, props: Props): void =>
      batch({ upserts: [{ id, type, parent, props, new: true }] }),
    /** A collaborator's edit. */
    edit: (id: string, props: Props): void =>
      assert.notEqual(doc.apply({ op: 'set', id, props }).status, 'dropped'),
    fromSession: (id: string): void => void ctx.clipsFromSession.set(id, clock.monotonic()),
    /** The person leaves Live alone. */
    away: (): void => {
      world.input.busy = false
      world.personAgo = 60_000
    },
    /** The props of the sets submitted since the last call. */
    sets: (): Props[] =>
      submitted.splice(0).flatMap(({ op }) => (op.op === 'set' ? [op.props] : [])),
  }
}

export type CaptureRig = ReturnType<typeof captureRig>
