import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { SONG_ID } from '@vantoro/core'
import type { FolderLedgerPort } from '../../context/index.ts'
import type { CommandResult } from '../../live/index.ts'
import { failure, intercept } from '../../storage/storage.testing.ts'
import { REVERB, rig, sessionClip } from '../reconciler.testing.ts'
import type { Rig } from '../reconciler.testing.ts'

const SHA = 'a'.repeat(64)

/** A device whose manager has the session's state loaded until that is noted as applied. */
async function withState(t: TestContext, r: Rig, answer: CommandResult): Promise<void> {
  t.mock.getter(r.plugins, 'available', () => true)
  t.mock.method(r.plugins, 'plan', () =>
    r.plugins.appliedOf('synth') === SHA
      ? undefined
      : { kind: 'apply', path: '/cache/state', sha: SHA, uid: '', backup: '/backups/old' },
  )
  r.add('device', 'synth', r.tracks[0], REVERB)
  r.script.result = ({ c }, result) => (c === 'pstate' ? answer : result)
  r.set('synth', { pluginState: { sha256: SHA, name: 'state', size: 1 }, 'p:0': 1 })
  await r.run('10 s')
}

test('after a state was loaded the knobs are written again, unless the plug-in had it', async (t) => {
  const sounded = (r: Rig) => r.sent('set').filter((command) => 'sounded' in command).length
  const loaded = await rig(t)
  await withState(t, loaded, { ok: true, pstate: 'word', backup: '/backups/old' })
  assert.equal(loaded.sent('pstate').length, 1)
  assert.equal(sounded(loaded), 2)
  assert.deepEqual(loaded.codes(), ['plugin_state_taken'])

  const same = await rig(t)
  await withState(t, same, { ok: true, pstate: 'word', same: true })
  assert.equal(sounded(same), 1)
})

test('a sound whose file another program holds is loaded once that lets go of it', async (t) => {
  let isHeld = true
  intercept(t, ['open'], (path) => isHeld && path === '/cache/state' && failure('EBUSY'))
  const r = await rig(t)
  await withState(t, r, { ok: true, pstate: 'word' })
  assert.equal(r.sent('pstate').length, 0)
  isHeld = false
  await r.run('5 s')
  assert.deepEqual([r.sent('pstate').length, r.codes()], [1, []])
})

test('a sound that could not be set is set again ever more slowly, and told once', async (t) => {
  const r = await rig(t)
  await withState(t, r, { ok: false, code: 'failed', error: 'the disk is full' })
  await r.run('8 min')
  assert.deepEqual([r.sent('pstate').length, r.codes()], [4, ['plugin_state']])
})

test("a Looper's loop that could not be put in is put in later", async (t) => {
  const r = await rig(t)
  t.mock.getter(r.loops, 'available', () => true)
  t.mock.method(r.loops, 'plan', () =>
    r.loops.appliedOf('looper') === SHA
      ? undefined
      : { kind: 'apply', path: import.meta.filename, sha: SHA },
  )
  let isFull = true
  r.script.result = ({ c }, result) =>
    c === 'loopset' && isFull ? { ok: false, code: 'failed', error: 'the disk is full' } : result
  r.add('device', 'looper', r.tracks[0], REVERB)
  await r.run()
  r.set('looper', { 'p:0': 1 })
  await r.run('10 s')
  isFull = false
  await r.run('2 min')
  assert.equal(r.sent('loopset').length, 2)
})

test("a failed load is told, unless the storage folder's ledger takes it", async (t) => {
  for (const [verdict, told, handedOver] of [
    ['no', 1, 0],
    ['candidate', 0, 1],
    ['out', 0, 0],
  ] as const) {
    const applyFailed = t.mock.fn<FolderLedgerPort['applyFailed']>(() => verdict)
    const decide = t.mock.fn<FolderLedgerPort['decide']>()
    const folder = { applyFailed, decide, keeps: () => false } as unknown as FolderLedgerPort
    const r = await rig(t, { context: { folder } })
    const { problem } = r.ctx
    await withState(t, r, { ok: false, code: 'unreadable', error: 'no file' })
    const [apply, paths] = applyFailed.mock.calls[0]!.arguments
    assert.deepEqual(apply, { docId: 'synth', kind: 'pstate', slot: 'synth' })
    assert.deepEqual(paths, ['/cache/state', '/backups/old'])
    assert.equal(Math.sign(r.problems.length), told, verdict)
    assert.equal(decide.mock.calls[0]?.arguments[1].length ?? 0, handedOver, verdict)
    assert.equal(r.ctx.problem, problem)
  }
})

test("Live's warnings and refusals become problems under their own codes", async (t) => {
  const r = await rig(t)
  const cases: [CommandResult, string[]][] = [
    [{ ok: true, warnings: ['sample: too long', 'groove: none'] }, ['groove', 'sample']],
    [{ ok: true, warnings: ['inCh: no such channel', 'take: none'] }, ['routing', 'take_lane']],
    [{ ok: true, warnings: ['volume: odd'] }, []],
    [{ ok: false, code: 'missing' }, ['no_such_object']],
    [{ ok: false, code: 'missing', error: 'not in the Groove Pool' }, ['missing']],
    [{ ok: false }, ['failed']],
  ]
  for (const [index, [result, codes]] of cases.entries()) {
    r.problems.length = 0
    r.script.result = () => result
    r.set(r.tracks[0], { pan: (index + 1) / 10 })
    await r.run()
    assert.deepEqual(r.codes(), codes)
    assert.equal(r.ctx.failed.has(r.tracks[0]), !result.ok)
  }
})

test('an order that Live never reaches is planned three more times, then left', async (t) => {
  const r = await rig(t)
  await r.clock.finish(r.live.do.refuse({ kind: 'reorder', code: 'failed', times: 100 }))
  r.script.result = () => ({ ok: true })
  r.move(r.scenes[0], SONG_ID)
  await r.run('1 min')
  assert.equal(r.sent('reorder').length, 4)
  assert.equal(r.logged.filter(({ message }) => message.endsWith('left as it is')).length, 1)
})

test('an edition without linked tracks is told once and asked no more', async (t) => {
  const r = await rig(t, { live: { linksLimited: true } })
  for (const id of r.tracks) r.set(id, { link: 'pair' })
  await r.run()
  r.set(r.tracks[0], { pan: 0.5 })
  await r.run()
  assert.deepEqual(r.codes(), ['link_limited'])
  assert.equal(r.sent('link').length, 1)
})

test("an envelope that the build removed is the person's once they draw it again", async (t) => {
  const r = await rig(t)
  r.add('clip', 'clip', r.tracks[0], sessionClip(r.scenes[0]))
  await r.run()
  await r.clock.finish(r.live.do.draw({ id: 'clip', target: 'mixer:volume', points: [[0, 0.5]] }))
  await r.run()
  const [envelope] = r.ctx.shadow.children('clip', 'envelope')
  r.ctx.unpaired.add(envelope!.id)
  r.reconciler.markAll()
  r.reconciler.soon(0)
  await r.run()
  assert.equal(r.ctx.shadow.has(envelope!.id), false)
  assert.deepEqual([...r.ctx.unpaired], [])
})
