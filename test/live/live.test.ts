// The engine's connection to Live, with the stand-in as a program of its own.
import assert from 'node:assert/strict'
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:net'
import type { AddressInfo, Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import type { TestContext } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { Doc, newId } from '@vantoro/core'
import type { DocOp, Props } from '@vantoro/core'
import { eventually, seededRandom } from '@vantoro/core/testing'
import {
  IdMap,
  LiveBridge,
  ParamRenames,
  Shadow,
  createOp,
  docProps,
  findPython,
  liveToDoc,
  paramMapResolver,
  paramName,
  readDiscovery,
  thisComputer,
} from '../../app/engine/live/index.ts'
import type { LiveChanges, LiveCommand, LiveNode, Message } from '../../app/engine/live/index.ts'
import { startVirtualLive } from '../../app/engine/setup/index.ts'
import { LiveProcess } from './live-process.ts'

// The discovery file lies in the home folder, whatever KESTRIN_HOME says.
const home = mkdtempSync(join(tmpdir(), 'vantoro-home-'))
after(() => rmSync(home, { recursive: true }))
Object.assign(process.env, { HOME: home, USERPROFILE: home, KESTRIN_HOME: join(home, 'elsewhere') })

/** An engine's side of one Live: the bridge, and the mirror that its changes keep current. */
class Engine {
  readonly bridge: LiveBridge
  readonly ids = new IdMap()
  shadow = new Shadow()
  onChanges = (_: LiveChanges): void => {}

  constructor(options: ConstructorParameters<typeof LiveBridge>[0] = {}) {
    this.bridge = new LiveBridge({ devicesFile: false, ...options })
    this.bridge.on('changes', (changes) => {
      this.shadow.apply(changes)
      this.onChanges(changes)
    })
  }

  async join(): Promise<this> {
    await this.bridge.connectWithRetry()
    this.shadow = Shadow.from(await this.bridge.snapshot())
    return this
  }

  async apply(...commands: LiveCommand[]): Promise<void> {
    const { results, state } = await this.bridge.apply(commands)
    assert.deepEqual(
      results.filter(({ ok }) => !ok),
      [],
    )
    this.shadow.apply(this.shadow.withoutOvertaken(state))
  }

  track(at: number): LiveNode {
    return this.shadow.get(this.shadow.orders.get('tracks')![at]!)!
  }
}

async function running(t: TestContext, ...switches: string[]): Promise<LiveProcess> {
  const live = await LiveProcess.start(...switches)
  t.after(() => live.quit())
  return live
}

const applied = (doc: Doc, op: DocOp | null): void => {
  const result = op && doc.apply(op)
  assert.equal(result?.status, 'applied', JSON.stringify(result))
}

test('a Live is found by its file, and found again after it died', async (t) => {
  const engine = new Engine()
  t.after(() => engine.bridge.close())
  const rids: unknown[] = []
  const send = engine.bridge.sendRaw.bind(engine.bridge)
  engine.bridge.sendRaw = (message: Message) => {
    if (message.rid !== undefined) rids.push(message.rid)
    send(message)
  }
  const joining = engine.join()
  const first = await running(t)
  await joining
  const { pid } = engine.bridge.welcome!
  const lost = new Promise((resolve) => engine.bridge.once('disconnected', resolve))
  await first.kill()
  await lost
  assert.equal(engine.bridge.connected, false)

  const again = engine.join()
  await running(t)
  await again
  assert.notEqual(engine.bridge.welcome?.pid, pid)
  await engine.bridge.ping()
  assert.deepEqual(rids, [1, 2, 3])
})

test('a dialog longer than the time-out fails no request', async (t) => {
  const live = await running(t)
  const { bridge } = await new Engine({ requestTimeoutMs: 300 }).join()
  t.after(() => bridge.close())
  await live.do('dialog')
  const asked = [bridge.request({ t: 'contents' }), bridge.apply([]), bridge.ping()]
  await pause(1000)
  assert.equal(bridge.liveWaits(), true)
  assert.equal(bridge.waitingOn().length, 2)
  await live.do('answer', { answer: 'ok' })
  await Promise.all(asked)
})

for (const seed of [11, 12]) {
  test(`after an hour of work in Live its mirror is exact (seed ${seed})`, async (t) => {
    const program = fileURLToPath(new URL('busy-user.ts', import.meta.url))
    const live = fork(program, [String(seed)])
    t.after(() => live.kill())
    const [endpoint] = (await once(live, 'message')) as [{ port: number; token: string }]
    live.send('work')
    // The snapshot is taken while the Set changes.
    const engine = await new Engine({ endpoint }).join()
    t.after(() => engine.bridge.close())
    let batches = 0
    engine.onChanges = () => batches++
    const finished = once(live, 'message')
    let working = true
    void finished.then(() => (working = false))
    // The app's commands and the person's work meet.
    for (const random = seededRandom(seed); working;) {
      const id = random.pick(engine.shadow.orders.get('tracks')!)
      const { results, state } = await engine.bridge.apply([
        { c: 'set', id, props: { volume: random() } },
        { c: 'create', type: 'track', id: newId(), index: 0, props: { kind: 'audio' } },
        { c: 'delete', id },
      ])
      assert.equal(results.length, 3)
      engine.shadow.apply(engine.shadow.withoutOvertaken(state))
    }
    const now = Shadow.from(await engine.bridge.snapshot())
    assert.ok(batches > 300, `${batches} batches`)
    assert.deepEqual(plain(engine.shadow), plain(now))
    assert.deepEqual(new Map(engine.shadow.orders), new Map(now.orders))
  })
}

test('the engine starts a virtual Live where Python is', async (t) => {
  if (!(await findPython().catch(() => null))) return t.skip('no Python here')
  const discoveryFile = join(home, 'virtual.json')
  const packs = { drums: [join(home, 'Drums, dry'), 'Dry Drums'] } as const
  const options = { demo: true, quiet: true, discoveryFile, packs }
  const virtual = await startVirtualLive(options, thisComputer())
  t.after(() => virtual.stop())
  const { bridge, shadow } = await new Engine({ endpoint: virtual.endpoint }).join()
  assert.ok(shadow.nodes.size > 50)
  const properties = join(packs.drums[0], 'Ableton Folder Info', 'Properties.cfg')
  assert.match(readFileSync(properties, 'utf8'), /"drums"[^]*"Dry Drums"/)
  assert.equal((await readDiscovery(discoveryFile))?.pid, bridge.welcome?.pid)
  const lost = new Promise((resolve) => bridge.once('disconnected', resolve))
  await virtual.stop()
  await lost
  assert.equal(await readDiscovery(discoveryFile), null)
})

/** Without the keys that only apply to the batch that carries them. */
function plain(shadow: Shadow): Map<string, LiveNode> {
  const lasts = ([key]: [string, unknown]): boolean => !/^_(?:took$|hands\.)/.test(key)
  return new Map(
    Array.from(shadow.nodes, ([id, node]) => {
      const props = Object.fromEntries(Object.entries(node.props).filter(lasts)) as Props
      return [id, { ...node, props }]
    }),
  )
}

test("what a person does in Live becomes operations that the session's document takes", async (t) => {
  const live = await running(t, '--demo', '--native-devices')
  const { shadow, ids, bridge } = await new Engine().join()
  t.after(() => bridge.close())
  const doc = liveToDoc(shadow, ids, Doc.empty())
  assert.ok(doc.size > 20 && doc.size === shadow.nodes.size, `${doc.size} of ${shadow.nodes.size}`)

  const [before, after] = shadow.orders.get('tracks')!
  await live.do('rename', { id: before, name: 'Sub' })
  const { props } = shadow.get(before!)!
  applied(doc, { op: 'set', id: before!, props: docProps(ids, 'track', props, true) })
  assert.equal(doc.get(before!)?.props.name, 'Sub')

  const made = await live.do<string>('addTracks', { index: 1 })
  applied(doc, createOp(ids, shadow, doc, shadow.get(made)!))
  const order = doc.children('song', 'track').map(({ id }) => id)
  assert.deepEqual(order.slice(0, 3), [before, made, after])
})

test("a late response doesn't resurrect deleted objects", async (t) => {
  const live = await running(t)
  const engine = await new Engine().join()
  t.after(() => engine.bridge.close())
  await live.do('late', { ms: 400 })
  const props = { kind: 'midi' }
  const making = engine.apply({ c: 'create', type: 'track', id: 'madeHere', index: 0, props })
  await eventually(
    t,
    async () => (await live.do<unknown[]>('told', { what: 'command' })).length > 0,
  )
  await live.do('erase', { id: 'madeHere' })
  await making
  await engine.bridge.ping()
  assert.equal(engine.shadow.has('madeHere'), false)
  assert.equal(engine.shadow.orders.get('tracks')?.includes('madeHere'), false)
})

test('two versions of Live turn the same knobs', async (t) => {
  const doc = Doc.empty()
  const engines = await Promise.all(
    ['12.4.16', '12.1.5'].map(async (version, at) => {
      const discoveryFile = join(home, `live-${at}.json`)
      const live = await running(t, '--live-version', version, '--discovery-file', discoveryFile)
      const engine = await new Engine({ discoveryFile }).join()
      t.after(() => engine.bridge.close())
      const renames = new ParamRenames()
      const liveNode = (id: string) => engine.shadow.get(engine.ids.toLive(id))
      engine.ids.setParamMaps(paramMapResolver((id) => doc.get(id), liveNode, renames))
      return { live, engine, renames }
    }),
  )
  const [newer, older] = engines as [(typeof engines)[0], (typeof engines)[0]]

  // The newer Live's device comes into the session, and from there into the older Live.
  const track = newer.engine.track(0)
  applied(doc, createOp(newer.engine.ids, newer.engine.shadow, doc, track))
  older.engine.ids.bind(older.engine.track(0).id, track.id)
  const id = await newer.live.do<string>('load', { track: track.id, device: 'Delay' })
  applied(doc, createOp(newer.engine.ids, newer.engine.shadow, doc, newer.engine.shadow.get(id)!))
  const props = older.engine.ids.props('device', doc.get(id)!.props, 'toLive')
  const _renames = older.renames.pairs('Delay')
  const parent = older.engine.ids.toLive(track.id)
  await older.engine.apply({
    c: 'create',
    type: 'device',
    id,
    parent,
    index: 0,
    props: { ...props, _renames: _renames.map((pair) => [...pair]) },
  })

  const place = ({ engine }: typeof newer, name: string): number => {
    const params = engine.shadow.get(id)!.props.params as unknown[]
    return params.findIndex((param) => paramName(param) === name)
  }
  const turn = async (from: typeof newer, to: typeof newer, name: string, there: string) => {
    const [here, other] = [place(from, name), place(to, there)]
    assert.ok(here > 0 && other > 0 && here !== other, `${name} ${here}, ${there} ${other}`)
    await from.live.do('set', { id, props: { [`p:${here}`]: 0.75 } })
    const live = { [`p:${here}`]: from.engine.shadow.prop(id, `p:${here}`)! }
    const shared = docProps(from.engine.ids, 'device', live, true, { liveId: id })
    applied(doc, { op: 'set', id, props: shared })
    await to.engine.apply({
      c: 'set',
      id,
      props: to.engine.ids.props('device', shared, 'toLive', id),
    })
    assert.equal(to.engine.shadow.prop(id, `p:${other}`), 0.75)

    const target = from.engine.ids.target(`${id}:${here}:mod`, 'toDoc')
    assert.equal(to.engine.ids.target(target, 'toLive'), `${id}:${other}:mod`)
  }
  await turn(newer, older, 'LFO Freq', 'Mod Freq')
  await turn(older, newer, 'Filter < Mod', 'LFO > Filter')
})

test("garbage on the socket doesn't crash the engine", async (t) => {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  t.after(() => server.close())
  const sockets: Socket[] = []
  server.on('connection', (socket) => {
    sockets.push(socket)
    socket.on('error', () => {})
    socket.write('{"t":"welcome","proto":1,"script":"1.0.0","features":{"a":1},"pid":[]}\n')
  })
  const { port } = server.address() as AddressInfo
  const bridge = new LiveBridge({ endpoint: { port, token: 'x' } })
  t.after(() => bridge.close())
  await bridge.connect()
  const gone: string[] = []
  bridge.on('changes', ({ deletes }) => gone.push(...deletes))
  const heard = new Promise((resolve) => bridge.once('set', resolve))
  const [socket] = sockets
  const megabyte = Buffer.alloc(2 ** 20, '[')
  for (let written = 0; written < 100; written++) {
    if (!socket!.write(megabyte)) await once(socket!, 'drain')
  }
  socket!.write('\n{"t":"changes","upserts":[{"id":1},7,null],"deletes":["x",{}],"orders":[[]]}\n')
  socket!.write(
    '{"t":"changes","focus":"\\ud800","hist":{"seq":"1"}}\n{"t":"set","set":[1]}\n{"half',
  )
  await heard
  assert.deepEqual([gone, bridge.connected], [['x'], true])
  socket!.destroy()
  await new Promise((resolve) => bridge.once('disconnected', resolve))
  await bridge.connect()
  assert.equal(bridge.connected, true)
})
