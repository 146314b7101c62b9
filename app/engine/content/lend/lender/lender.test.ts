// The lender against a plug-in that the stand-in can't play: one that changes its state by itself, and
// never says when a person changed it.
import { deepEqual, equal } from 'node:assert/strict'
import { createHash, randomBytes } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { Emitter, noopLogger } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import type { WarmHost } from '../../../render/index.ts'
import { temporaryFolder } from '../../../temporary-folder.testing.ts'
import type { BorrowerBody, LenderMessage } from '../messages.ts'
import { Lender } from './lender.ts'
import { PictureSender } from './picture-sender.ts'

/**
 * The squares joined by commas make 2,336 characters, so the read counter and the knob are a small
 * part of each state.
 */
const FILLING = Array.from({ length: 400 }, (_, i) => i * i).join()

/**
 * Builds a Lender around a fake host whose whole state is one knob. Time moves only when a test
 * runs the clock, and whatever the lender sends is collected in a list.
 */
function lending(t: TestContext, on = true) {
  const clock = new ManualClock()
  const plugin = { knob: 100, reads: 0 }
  const done = async () => {}
  const host = Object.assign(new Emitter(), {
    open: async () => ({ inst: 1 }),
    openEditor: async () => ({ w: 16, h: 16 }),
    // The first byte counts the reads, so two reads in a row differ even when nobody touched the
    // knob.
    getState: async () =>
      Buffer.concat([Uint8Array.of(++plugin.reads), Buffer.from(`${FILLING} knob=${plugin.knob}`)]),
    // The x of a mouse event becomes the knob's value, which lets click(200) stand for a person
    // turning it to 200.
    mouse: async (_inst: number, _plugin: number, _kind: string, x: number) => (plugin.knob = x),
    // Reads the last three characters of the file, so the knobs in these tests need three digits.
    setState: async (_inst: number, _plugin: number, { file }: { file: string }) =>
      (plugin.knob = Number(readFileSync(file, 'utf8').slice(-3))),
    render: done,
    capture: done,
    closeEditor: done,
    close: done,
    quit: done,
  })
  const sent: LenderMessage[] = []
  const asks: string[] = []
  let heard = (): void => {}
  const dir = temporaryFolder(t)
  const sandbox = { allow: done }
  const person = { on }
  const lender = new Lender({
    // Notes the message, wakes whoever waits in nextMessage(), and answers true for a send that
    // worked.
    send: (_to, head) => (sent.push(head), heard(), true),
    buffered: () => 0,
    plugin: async () => ({
      format: 'vst2',
      module: 'm',
      name: 'Nova',
      where: '',
      pluginId: 'nova',
    }),
    peer: (name) => ({ name, role: 'editor' }),
    // Read anew on each call, so a test can switch lending off while an open is under way.
    on: () => person.on,
    ask: (from) => void asks.push(from),
    // The last eight characters become the name, for example "knob=200", so a test can read the
    // knob from the message alone.
    share: (_dev, path) => {
      const bytes = readFileSync(path)
      const sha256 = createHash('sha256').update(bytes).digest('hex')
      const ref = { sha256, name: bytes.toString().slice(-8), size: bytes.length }
      return { announced: Promise.resolve(ref), done: Promise.resolve(ref) }
    },
    changed: () => {},
    host: async () => host as unknown as WarmHost,
    // Looks the function up at each call, because a test replaces it later.
    allow: () => sandbox.allow(),
    dir,
    log: noopLogger,
    clock,
    pid: 1,
  })
  t.after(() => lender.stop())
  const say = (body: BorrowerBody, n = 1) => lender.onMessage('ben', { ...body, dev: 'd001', n })
  return {
    clock,
    host,
    lender,
    sent,
    asks,
    say,
    plugin,
    sandbox,
    person,
    /** The document gets a state with this knob. */
    sessionState: (knob: number) => {
      // This file has neither the counter nor the filling, so its hash differs from that of a
      // state read from the plug-in with the same knob.
      const [path, bytes] = [join(dir, `${knob}`), `knob=${knob}`]
      writeFileSync(path, bytes)
      const sha = createHash('sha256').update(bytes).digest('hex')
      return lender.sessionState('d001', { path, sha, own: true })
    },
    click: (x: number) => say({ k: 'in', e: [['m', 'up', x, 0, 'left', 0, 0]] }),
    // Waits for the next message only, so it must be called before that message can be sent. A
    // second call takes the place of the first.
    nextMessage: () => new Promise<void>((resolve) => (heard = resolve)),
    states: () => sent.flatMap((head) => (head.k === 'state' ? [[head.n, head.ref.name]] : [])),
  }
}

test('a change that the plug-in does not report is shared when the driver is quiet or goes; a counter never is', async (t) => {
  const { clock, say, click, nextMessage, states } = lending(t)
  say({ k: 'open', codecs: ['xd'] })
  await nextMessage()
  // The knob is 100 already. Only the counter differs afterwards, and a minute must pass without a
  // shared state.
  click(100)
  await clock.runAsync('60 s')
  click(200)
  // After 29 seconds of quiet nothing is shared yet; the two seconds below bring it.
  await clock.runAsync('29 s')
  deepEqual(states(), [])
  await Promise.all([nextMessage(), clock.runAsync('2 s')])

  // Closing after five seconds must share the change at once, without the wait for quiet.
  click(300)
  await clock.runAsync('5 s')
  say({ k: 'close' })
  await nextMessage()
  deepEqual(states(), [
    [1, 'knob=200'],
    [1, 'knob=300'],
  ])
})

test('a change whose state could not be read at first is shared later', async (t) => {
  const { clock, host, say, click, nextMessage, states } = lending(t)
  say({ k: 'open', codecs: ['xd'] })
  await nextMessage()
  await clock.runAsync('1 s')
  const { getState } = host
  // The reads after this click fail. The change must not be forgotten, since no further click
  // follows to bring it up again.
  host.getState = () => Promise.reject(new Error('busy'))
  click(200)
  await clock.runAsync('5 s')
  host.getState = getState
  await Promise.all([nextMessage(), clock.runAsync('40 s')])
  deepEqual(states(), [[1, 'knob=200']])
})

test('a state that never reached the document goes to the next driver, unless the document has moved on', async (t) => {
  const { lender, say, click, nextMessage, states, clock } = lending(t)
  const open = async (n: number) => {
    say({ k: 'open', codecs: ['xd'] }, n)
    await nextMessage()
    await clock.runAsync('1 s')
  }
  await open(1)
  click(200)
  // Leaving shares the change with number 1. Nothing calls cameBack() for it, so as far as the
  // lender knows the document never got it, and the second open gets it again.
  lender.peerLeft('ben')
  await nextMessage()
  await open(2)
  // Another hash than the lend's own means that the document has moved on, so the third open gets
  // no state.
  lender.cameBack('d001', "a collaborator's")
  await open(3)
  deepEqual(states(), [
    [1, 'knob=200'],
    [2, 'knob=200'],
  ])
})

test('a state that is replaced while its sandbox is widened never reaches the instance', async (t) => {
  for (const replacedBy of ['an undo', "the driver's state"]) {
    const { lender, say, click, nextMessage, clock, plugin, sandbox, sessionState } = lending(t)
    say({ k: 'open', codecs: ['xd'] })
    await nextMessage()
    // Both ways leave the knob at 200: the first by a state from the session, the second by the
    // driver's own change, which closing shares.
    if (replacedBy === 'an undo') await sessionState(200)
    else {
      click(200)
      say({ k: 'close' })
      await nextMessage()
    }
    await clock.runAsync('1 s')

    const widened = Promise.withResolvers<void>()
    // Holds the widening open, so the replacement below arrives while the state with 300 still
    // waits. The test relies on sessionState() resolving meanwhile; otherwise its await would
    // never end.
    sandbox.allow = () => widened.promise
    await sessionState(300)
    await clock.runAsync('1 s')
    if (replacedBy === 'an undo') await sessionState(200)
    else equal(lender.cameBack('d001', lender.made('d001')!), true)
    // Only now may the waiting state go on. It has been replaced, so the knob must stay at 200 and
    // never end at 300.
    widened.resolve()
    await clock.runAsync('1 s')
    equal(plugin.knob, 200, replacedBy)
  }
})

test('an open fails while lending is off, without a common codec, or without a window', async (t) => {
  const [off, on] = [lending(t, false), lending(t)]
  on.host.openEditor = () => Promise.reject(new Error('no editor'))
  off.say({ k: 'open', codecs: ['xd'] })
  // Refused before open() first waits, so this message is sent already when nextMessage() starts
  // to listen for the failed window.
  on.say({ k: 'open', codecs: [] })
  on.say({ k: 'open', codecs: ['xd'] })
  await on.nextMessage()
  const late = lending(t)
  late.say({ k: 'open', codecs: ['xd'] })
  // The first check has passed and open() waits for the plug-in, so it is the second check that
  // refuses.
  late.person.on = false
  await late.nextMessage()
  deepEqual(
    [...off.sent, ...on.sent, ...late.sent].map(
      (head) => 'why' in head && `${head.code}: ${head.why}`,
    ),
    [
      "off: they haven't said yes to lending their plug-ins",
      "cant: your Vantoro can't show its pictures: update it",
      "gone: Nova's window couldn't be opened (no editor)",
      "off: they haven't said yes to lending their plug-ins",
    ],
  )
})

test('repeated asks reach the person once, and a flood is cut at the burst', (t) => {
  const { clock, lender, sent, asks, say } = lending(t, false)
  // The asks come at 0, 20, 40 and 70 seconds. The third is 40 seconds after the first but only 20
  // after the second, so it stays silent; the fourth comes after a gap of 30 and reaches the
  // person.
  for (const [n, wait] of ['20 s', '20 s', '30 s', '5 s'].entries()) {
    say({ k: 'ask' }, n)
    equal(asks.length, n < 3 ? 1 : 2)
    clock.run(wait as '5 s')
  }
  // The clock stands still, so the bucket gains nothing and 480 of the 1,000 pings are answered.
  for (let i = 0; i < 1000; i++) lender.onMessage('ben', { k: 'ping', t: i })
  equal(sent.length, 480)
})

test('fewer picture bytes wait for their acknowledgement while the driver plays', () => {
  const piecesSent = (playing: boolean): number => {
    let pieces = 0
    const sender = new PictureSender(
      {
        driver: { codec: 'xd', playing },
        // Counts the piece and answers true.
        send: () => ++pieces > 0,
        buffered: () => 0,
        clock: new ManualClock(),
      },
      200,
      100,
    )
    // Noise: 60,000 bytes a piece.
    for (let i = 0; i < 20; i++)
      sender.show({ W: 200, H: 100, x: 0, y: 0, w: 200, h: 100, bgra: randomBytes(80_000) })
    return pieces
  }
  // Nothing is acknowledged here, so the counts show how much may be under way: 540,000 bytes
  // normally and 180,000 while the driver plays.
  deepEqual([piecesSent(false), piecesSent(true)], [9, 3])
})

test('pictures wait for a full socket, and start over after a failed send or a lost acknowledgement', () => {
  const clock = new ManualClock()
  const socket = { buffered: 3e6, works: true }
  const keys: boolean[] = []
  const sender = new PictureSender(
    {
      driver: { codec: 'xd', playing: false },
      // Notes the key flag of each picture that was sent. While the socket doesn't work nothing is
      // noted and the answer is false.
      send: ({ key = false }) => socket.works && keys.push(key) > 0,
      buffered: () => socket.buffered,
      clock,
    },
    1,
    1,
  )
  const show = () => sender.show({ W: 1, H: 1, x: 0, y: 0, w: 1, h: 1, bgra: new Uint8Array(4) })
  show()
  clock.run('100 ms')
  deepEqual(keys, [])
  // The picture that waited goes out within 20 ms as a key picture, and the next one builds on it.
  socket.buffered = 0
  clock.run('20 ms')
  show()
  socket.works = false
  show()
  socket.works = true
  // The failed picture leaves the driver's copy behind, so the next one must be a key picture
  // again.
  sender.beat()
  deepEqual(keys.splice(0), [true, false, true])
  // Five seconds without an acknowledgement count as a loss, and the beat sends a key picture.
  clock.run('5 s')
  sender.beat()
  deepEqual(keys, [true])
})
