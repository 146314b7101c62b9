import assert from 'node:assert/strict'
import { readFileSync, utimesSync } from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import type { Props } from '@vantoro/core'
import { soundBase } from '../../../context/index.ts'
import type { FolderLedgerPort, SoundVerdict } from '../../../context/index.ts'
import { PluginStateError } from '../../../live/index.ts'
import { announce } from '../announce.ts'
import { DEVICE, TestPeer, deviceNode, refOf } from '../peer.testing.ts'
import { PluginStates } from './plugin-states.ts'

const always = (): boolean => true
const live = (word: string, more: Props = {}) =>
  deviceNode({ name: 'Synth', _pstate: word, ...more })

test('a new word is judged by what the session did to the plug-in, and how long ago', (t) => {
  /** Seconds to wait, then what happens, or the verdict that a new word must get. */
  type Step = [number, 'set' | 'knobs' | 'edit here' | SoundVerdict, attended?: boolean]
  const stories: Record<string, Step[]> = {
    'never set': [[0, 'edit']],
    'window open': [
      [0, 'set'],
      [1, 'own', true],
      [2, 'edit', true],
      [1, 'own'],
    ],
    'rewrites itself': [
      [0, 'set'],
      [10, 'edit'],
      [10, 'edit'],
      [10, 'pause'],
      [299, 'paused'],
      [1, 'edit'],
    ],
    'its knobs are turned here': [
      [0, 'set'],
      [10, 'edit here'],
      [0, 'edit'],
      [1, 'edit'],
      [1, 'edit'],
      [1, 'set'],
      [10, 'edit'],
      [1, 'set'],
      [10, 'pause'],
    ],
    'long after the set': [
      [0, 'set'],
      [60, 'edit'],
      [1, 'edit'],
      [1, 'edit'],
    ],
    'knobs excuse one word': [
      [0, 'knobs'],
      [5, 'own'],
      [1, 'edit'],
    ],
    'knobs excuse two when the first is early': [
      [0, 'knobs'],
      [1, 'own'],
      [9, 'own'],
      [1, 'edit'],
    ],
    'knobs excuse less with the window open': [
      [0, 'knobs'],
      [9, 'edit', true],
    ],
    'knobs excuse nothing after an edit': [
      [0, 'knobs'],
      [1, 'edit here'],
      [1, 'edit'],
    ],
  }
  for (const [story, steps] of Object.entries(stories)) {
    const peer = new TestPeer(t)
    const plugins = new PluginStates(...peer.parts)
    for (const [index, [seconds, what, attended = false]] of steps.entries()) {
      peer.clock.run(seconds * 1000)
      if (what === 'set') plugins.noteSet(DEVICE)
      else if (what === 'knobs') plugins.knobs.noteKnobsSet(DEVICE)
      else if (what === 'edit here') plugins.knobs.noteKnobEdit(DEVICE)
      else
        assert.equal(plugins.judge(DEVICE, attended, `w${index}`), what, `${story}, step ${index}`)
    }
  }
})

test("the session's state is fetched, waits for an unshared change, and is loaded once", (t) => {
  const peer = new TestPeer(t)
  const plugins = new PluginStates(...peer.parts)
  const ref = refOf('theirs')
  const node = deviceNode({ pluginState: ref, pluginSig: 'theirs', pluginId: 'uid' })
  const kindAt = (word: string, more?: Props) => plugins.plan(node, live(word, more))?.kind
  assert.deepEqual(plugins.plan(node, live('mine')), { kind: 'need', ref })
  assert.equal(kindAt('theirs'), undefined)
  assert.equal(kindAt('mine', { _pmissing: true }), undefined)
  peer.holding('theirs')
  const plan = plugins.plan(node, live('mine'))
  assert.ok(plan?.kind === 'apply' && plan.uid === 'uid')
  assert.match(basename(plan.backup), /^Synth-first-\d{10,}-[0-9a-f]{6}\.bin$/)

  plugins.noteKnown(DEVICE, 'mine')
  assert.equal(kindAt('edited'), 'wait')
  peer.client.role = 'viewer'
  assert.equal(kindAt('edited'), 'apply')
  plugins.noteFailed(DEVICE, ref.sha256, 'mine')
  assert.deepEqual([kindAt('mine'), kindAt('edited')], [undefined, 'apply'])
  plugins.setGate(() => false)
  assert.equal(kindAt('edited'), undefined)
  plugins.setGate(undefined)
  plugins.noteApplied(DEVICE, ref.sha256, 'its own form')
  assert.equal(kindAt('its own form'), undefined)
  plugins.reset()
  assert.equal(kindAt('its own form'), 'apply')
})

test('a state made by knob turns is loaded only when the knobs did not lead to it', (t) => {
  const peer = new TestPeer(t)
  const plugins = new PluginStates(...peer.parts)
  const base = refOf('base').sha256
  const ref = peer.holding('turned')
  const sha = ref.sha256
  const node = deviceNode({
    pluginState: ref,
    pluginSig: 'turned',
    pluginBase: soundBase(sha, base),
  })
  plugins.noteApplied(DEVICE, base, 'base')
  assert.deepEqual(plugins.plan(node, live('base')), { kind: 'has', sha, base, again: 10_250 })
  plugins.noteDerived(DEVICE, sha, base)
  peer.clock.run('9 s')
  assert.equal(plugins.baseFor(DEVICE, sha), null)
  plugins.knobs.noteKnobEdit(DEVICE, { listed: 1 })
  assert.equal(plugins.baseFor(DEVICE, sha), base)
  plugins.knobs.noteKnobEdit(DEVICE, { listed: 4 })
  assert.equal(plugins.baseFor(DEVICE, sha), null)
  peer.clock.run('2 s')
  assert.equal(plugins.plan(node, live('base')), undefined)
  assert.equal(plugins.derivedWait(DEVICE), 6250)
  peer.clock.run(6250)
  assert.equal(plugins.plan(node, live('base'))?.kind, 'apply')
  assert.equal(plugins.plan(node, live('base'))?.kind, 'apply')
})

test('knob values that the session dropped are cleared by the state, once the person has stopped editing', (t) => {
  const peer = new TestPeer(t)
  const plugins = new PluginStates(...peer.parts)
  const { knobs } = plugins
  const ref = peer.holding('state')
  const node = deviceNode({ pluginState: ref, pluginSig: 'w' })
  plugins.noteApplied(DEVICE, ref.sha256, 'w')
  knobs.noteKnobsHeld(DEVICE, { 'vp:1': 0.5 })
  knobs.noteKnobEdit(DEVICE)
  assert.deepEqual([plugins.plan(node, live('w')), plugins.leftWait(DEVICE)], [undefined, 8250])
  peer.clock.run('8 s')
  assert.equal(plugins.plan(node, live('w', { _pedit: true })), undefined)
  assert.equal(plugins.leftWait(DEVICE), 2250)
  assert.equal(plugins.plan(node, live('w'))?.kind, 'apply')
  plugins.noteSet(DEVICE)
  assert.equal(plugins.plan(node, live('w')), undefined)

  // A value counts from when it was sent, not from Live's answer.
  knobs.noteKnobsSent(DEVICE, { 'vp:1': 1, 'vp:2': 1 })
  knobs.noteTold(DEVICE)
  const props = { 'vp:1': 1, 'vp:2': 1, 'vp:3': 1 }
  knobs.noteKnobsHeld(DEVICE, props)
  knobs.noteTold(DEVICE)
  const since = { seq: knobs.toldBefore(DEVICE) }
  assert.deepEqual(knobs.knobsGone(DEVICE, { ...props, 'vp:2': 0 }, since), { 'vp:1': null })
  assert.ok(!knobs.holdsKnobsLeft(DEVICE, { 'vp:3': 1 }))
})

test('refused writes and knobs that move by themselves are no edits', (t) => {
  const { clock, parts } = new TestPeer(t)
  const { knobs, motions } = new PluginStates(...parts)
  knobs.noteKnobsWritten(DEVICE, [['p:1', 0.2, 0.1]])
  knobs.noteKnobsWritten(DEVICE, [['p:1', 0.3, 0.2]])
  const refused = () =>
    [0.1, 0.2000001, 0.3, 0.4].map((value) => knobs.refusedKnob(DEVICE, 'p:1', value, 1000))
  assert.deepEqual(refused(), [true, true, false, false])
  clock.run(1001)
  assert.ok(!refused().includes(true))

  const moves = Array.from({ length: 9 }, () => {
    clock.run('1 s')
    motions.noteKnobMove(DEVICE, 'p:2', true)
    return motions.noteKnobMove(DEVICE, 'p:1', false)
  })
  assert.equal(moves.indexOf(true), 8)
  assert.deepEqual(motions.motionsStopped(), [])
  clock.run('3 s')
  assert.deepEqual(motions.motionsStopped(), [{ docId: DEVICE, key: 'p:1' }])
})

test('plug-ins inside a rack are planned by their paths, and forgotten when it is loaded', (t) => {
  const peer = new TestPeer(t)
  const plugins = new PluginStates(...peer.parts)
  const ref = peer.holding('inner')
  const paths = ['0.0', '0.1', '0.2', '1.0']
  const keys = paths.flatMap((path) => [
    [`np:abcdef:${path}:s`, ref],
    [`np:abcdef:${path}:v`, 'a:b:00000001:5'],
  ])
  const node = deviceNode(Object.fromEntries(keys))
  const _np = {
    '0.0': { v: 'x', name: 'Verb' },
    '0.1': { m: true },
    '0.2': {},
    '1.0': { v: 'a:b:00000001:5' },
  }
  const plans = () => plugins.planInner(node, deviceNode({ _nsig: 'abcdef', _np }))
  assert.deepEqual(
    plans().map(({ path, plan }) => [path, plan.kind === 'apply' && plan.uid]),
    [['0.0', 'a:b']],
  )
  plugins.noteApplied(`${DEVICE}#0.0`, ref.sha256, 'x')
  assert.equal(plans().length, 0)
  plugins.inner.noteInnerRemade(DEVICE)
  assert.equal(plans().length, 0)
  plugins.inner.noteInnerLoaded(DEVICE)
  assert.equal(plans().length, 1)
})

test('the ledger outlives the engine, but not Live', async (t) => {
  const peer = new TestPeer(t)
  const first = new PluginStates(...peer.parts)
  first.attach('a room/1', 'live 1')
  first.noteApplied(DEVICE, 'sha', 'word', 'root')
  first.noteAuthored(DEVICE, 'sha', { lent: true })
  first.noteKnown('gone#0.0', 'inner')
  await peer.clock.runAsync(400)
  const { entries } = JSON.parse(
    readFileSync(join(peer.dir, 'pluginstate/ledger-a_room_1.json'), 'utf8'),
  )
  assert.deepEqual(entries[DEVICE], {
    applied: 'sha',
    root: 'root',
    known: 'word',
    authored: 'sha',
    lent: 'sha',
  })

  const restarted = new PluginStates(...peer.parts)
  restarted.noteKnown(DEVICE, 'newer')
  restarted.attach('a room/1', 'live 1')
  restarted.prune((id) => id === DEVICE)
  assert.deepEqual(
    [
      restarted.appliedOf(DEVICE),
      restarted.rootOf(DEVICE),
      restarted.knownOf(DEVICE),
      restarted.knownOf('gone#0.0'),
    ],
    ['sha', 'root', 'newer', undefined],
  )
  await restarted.stop()
  assert.equal(peer.clock.pending, 0)
  const otherLive = new PluginStates(...peer.parts)
  otherLive.attach('a room/1', 'live 2')
  assert.equal(otherLive.appliedOf(DEVICE), undefined)
})

test("tidying keeps a week, twelve backups of a name, and the person's first sound apart", (t) => {
  const peer = new TestPeer(t)
  const backup = (name: string, hoursAgo: number): string => {
    const path = peer.write(`cache/pluginstate/backups/${name}-${1e12 + hoursAgo}-abcdef.bin`, '')
    const then = new Date(peer.clock.now() - hoursAgo * 3_600_000)
    utimesSync(path, then, then)
    return basename(path)
  }
  const recent = Array.from({ length: 13 }, (_, hours) => backup('Synth', hours))
  const first = backup('Synth-first', 100)
  backup('Other', 169)
  new PluginStates(...peer.parts).tidy()
  assert.deepEqual(
    peer.list('cache/pluginstate/backups').sort(),
    [...recent.slice(0, 12), first].sort(),
  )
})

test('an export is tried three times, and leaves no file however it ends', async (t) => {
  const cases = [
    { refusals: ['busy', 'lost'], outcome: 'u:000000ff:5' },
    { refusals: ['busy', 'busy', 'busy'], outcome: 'busy' },
    { refusals: ['no_plugin'], outcome: 'no_plugin' },
    { size: 2 ** 24 + 1, outcome: 'too_big' },
    { wanted: false, outcome: 'cancelled' },
    { uploadFails: true, outcome: 'u:000000ff:5' },
  ]
  for (const { refusals = [], size = 5, wanted = true, uploadFails = false, outcome } of cases) {
    const peer = new TestPeer(t)
    if (uploadFails) peer.uploadError = new Error('cut')
    peer.bridge.exportPluginState = async () => {
      const code = refusals.shift()
      if (code) throw new PluginStateError(code, 'no')
      return { path: peer.write('live/state', 'state'), size, crc: 255, uid: 'u' }
    }
    let retried = false
    const prepared = new PluginStates(...peer.parts).prepare(live('w'), () => wanted, {
      uploadFailed: () => (retried = true),
    })
    assert.equal(
      await peer.clock.finish(
        prepared.then(
          ({ value }) => value,
          ({ code }) => code,
        ),
      ),
      outcome,
    )
    assert.deepEqual([peer.list('live'), peer.list('cache/pluginstate/out')], [[], []], outcome)
    assert.equal(retried, uploadFails)
    assert.deepEqual(
      peer.problems.map(({ message }) => message),
      uploadFails ? ['Could not share the sound of Synth: cut'] : [],
    )
  }
})

test('a file is announced only once it is recorded as owed', async (t) => {
  const peer = new TestPeer(t)
  const events: string[] = []
  const ledger: Pick<FolderLedgerPort, 'owe' | 'paid' | 'failed'> = {
    owe: () => new Promise((resolve) => peer.clock.after(5, resolve)),
    paid: () => events.push('paid'),
    failed: () => events.push('failed'),
  }
  const path = peer.write('file', 'content')
  const start = (wanted: () => boolean) =>
    announce(peer.files, path, wanted, ledger, { kind: 'sound', liveId: DEVICE })
  await peer.clock.finish(start(always).announced)
  assert.equal(peer.clock.monotonic(), 5)
  peer.uploadError = new Error('cut')
  await assert.rejects(start(always).done, /cut/)
  await assert.rejects(start(() => false).announced, /no longer wanted/)
  assert.deepEqual(events, ['paid', 'failed'])
})
