import { deepEqual, equal } from 'node:assert/strict'
import { test } from 'node:test'
import { nestedSoundKey, noopLogger } from '@vantoro/core'
import type { OpKind, Props, SyncChange } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import type { FolderFound } from '../../capture/index.ts'
import type { FailedShare, ShareKind } from '../../context/index.ts'
import type { OwedLedger } from '../../session/index.ts'
import { FolderLedger } from './index.ts'
import type { FolderOutlet, FolderPassHooks } from './index.ts'

const SHA = 'a'.repeat(64)
const EARLIER = { pluginState: { sha256: 'b'.repeat(64), name: 'state', size: 1 } }
const SHARE = { kind: 'sound', docId: 'synth', liveId: 'l1', base: SHA } as const
const PROBLEM = { nodeId: 'synth', code: 'plugin_state', message: 'failed' }
const GONE = { code: 'EPLACEGONE' }

function rig() {
  const clock = new ManualClock(1e6)
  const calls: string[] = []
  const note = (name: string) => () => calls.push(name) > 0
  const saved: OwedLedger[] = []
  const world = {
    out: true,
    look: 'out' as 'out' | 'fine' | 'slow',
    answer: (_out: boolean) => {},
    found: 'same' as FolderFound['found'],
    instance: 'first',
    written: 0,
    prev: null as Props | null,
  }
  const live = () => ({ instance: world.instance, set: '/Song.als' })
  const outlet: FolderOutlet = {
    problem: note('problem'),
    pass: note('pass'),
    sharedInstead: note('sharedInstead'),
    sendOwed: note('sendOwed'),
    gaveWay: note('gaveWay'),
    has: () => true,
    replan: () => {},
    announced: () => ({ docId: 'synth', prev: world.prev }),
    found: () => ({ found: world.found }),
    basis: () => undefined,
    live,
    written: async () => world.written,
  }
  const watch = {
    out: () => world.out,
    words: () => null,
    holds: (path: string) => path.startsWith('/drive/'),
    look: async () => world.look,
    answered: (listener: (out: boolean) => void) => ((world.answer = listener), () => {}),
    left: () => false,
  }
  const ledger = new FolderLedger(
    { clock, log: noopLogger, platform: 'linux', watch, outlet: () => outlet },
    {
      loadOwed: async () => ({ owed: [], at: {} }),
      saveOwed: async (owed) => void saved.push(owed),
    },
  )
  const hooks: FolderPassHooks = {
    exists: () => true,
    isOnlyHere: () => false,
    reshare: note('reshare'),
    conflict: note('conflict'),
    theirs: note('theirs'),
    lost: note('lost'),
    withdraw: note('withdraw'),
    replan: note('replan'),
  }
  return {
    clock,
    calls,
    saved,
    world,
    ledger,
    write: (origin: 'local' | 'resync', key = 'pluginState', kind: OpKind = 'edit') => {
      const changes: SyncChange['changes'] = [{ kind: 'set', id: 'synth', key, value: 1 }]
      ledger.onDocChange({ origin, kind, changes } as SyncChange)
    },
    restart: async () => {
      ledger.liveLost()
      world.instance = 'second'
      ledger.liveSeen(live())
      await clock.runAsync('1 s')
    },
    back: (): string[] => {
      world.out = false
      const counts = Object.entries(ledger.back(hooks))
      return counts.filter(([name, count]) => count > 0 && name !== 'left').map(([name]) => name)
    },
  }
}

type Facts = { kind?: ShareKind; theirs?: true; saved?: true; owed?: 'first' | 'later' }
const PASS: [Facts, FolderFound['found'], count: string, hook?: string][] = [
  [{}, 'gone', 'gone'],
  [{ theirs: true, owed: 'later' }, 'same', 'theirs'],
  [{ theirs: true }, 'unknown', 'waiting'],
  [{ theirs: true }, 'same', 'merged', 'conflict'],
  [{ theirs: true }, 'mine', 'merged', 'conflict'],
  [{ theirs: true, kind: 'groove' }, 'same', 'theirs', 'theirs'],
  [{ theirs: true }, 'session', 'theirs', 'theirs'],
  [{}, 'session', 'alike'],
  [{}, 'other', 'lost', 'lost'],
  [{ owed: 'later' }, 'other', 'withdrawn', 'withdraw'],
  [{}, 'unknown', 'waiting'],
  [{}, 'same', 'reshared', 'reshare'],
  [{ saved: true }, 'other', 'reshared', 'reshare'],
  [{ owed: 'later' }, 'session', 'reshared', 'reshare'],
  [{ owed: 'first' }, 'other', 'reshared', 'reshare'],
]

test('the pass sorts out every kind of entry', async () => {
  for (const [facts, found, count, hook] of PASS) {
    const { ledger, world, clock, calls, write, restart, back } = rig()
    const share: FailedShare & { base: string } = { ...SHARE, kind: facts.kind ?? 'sound' }
    if (facts.owed === 'later') world.prev = EARLIER
    if (facts.owed) await ledger.owe(SHA, '/drive/copy', share)
    else ledger.shareFailed(share, GONE, PROBLEM)
    if (facts.saved) world.written = clock.now()
    if (found !== 'same') await restart()
    if (facts.owed) ledger.noteOwed(share)
    if (facts.theirs) write('resync', facts.kind ? 'file' : 'pluginState')
    world.found = found
    deepEqual(
      [back(), calls, ledger.entries().sent.length],
      [[count], hook ? [hook] : [], Number(count === 'waiting')],
      JSON.stringify([facts, found]),
    )
  }
})

test('what waits gives way in Live only to a version that its person chooses, not to their next edit', () => {
  for (const kind of ['decision', 'edit'] as const) {
    const { ledger, calls, write } = rig()
    ledger.shareFailed({ ...SHARE, kind: 'sound' }, GONE, PROBLEM)
    write('local', 'pluginState', kind)
    deepEqual([calls, ledger.entries().sent], [kind === 'decision' ? ['gaveWay'] : [], []])
  }
})

test('a failure is reported only when the folder is not its cause', async () => {
  const denied = (path: string) => new Error('share', { cause: { code: 'EACCES', path } })
  for (const [error, look, answersOut, said, remembered] of [
    [denied('/home/file'), 'out', true, ['problem'], 0],
    [denied('/drive/file'), 'out', true, [], 1],
    [denied('/drive/file'), 'fine', true, ['problem'], 0],
    [denied('/drive/file'), 'slow', true, ['problem'], 1],
    [{ ...GONE, unusable: true }, 'slow', false, ['pass'], 1],
  ] as const) {
    const { ledger, world, clock, calls } = rig()
    Object.assign(world, { out: false, look })
    ledger.shareFailed(SHARE, error, PROBLEM)
    await clock.runAsync('1 s')
    world.answer(answersOut)
    deepEqual([calls, ledger.entries().sent.length], [said, remembered], look)
  }
})

test('an upload that the folder cut short goes on, though nobody noticed that it was out', async () => {
  const cut = { code: 'ENOENT', path: '/drive/copy' }
  const cases: [error: unknown, look: 'out' | 'fine' | 'slow', sends: number][] = [
    [cut, 'fine', 1],
    [cut, 'out', 0],
    [cut, 'slow', 1],
    [new Error('the server is full'), 'fine', 0],
  ]
  for (const [error, look, sends] of cases) {
    const { ledger, world, clock, calls } = rig()
    world.out = false
    world.look = look
    ledger.failed(SHA, error)
    await clock.runAsync('1 s')
    if (look === 'slow') world.answer(false)
    equal(calls.length, sends, look)
  }
})

test('a device that tells nothing after a restart is kept for two minutes, then lost', async () => {
  const { ledger, world, clock, restart, back } = rig()
  ledger.shareFailed(SHARE, GONE, PROBLEM)
  await restart()
  world.found = 'unknown'
  equal(ledger.keeps('synth', 'sound', undefined, false), true)
  await clock.runAsync('119 s')
  deepEqual(back(), ['waiting'])
  await clock.runAsync('1 s')
  deepEqual(back(), ['lost'])
})

test("knobs wait with their sound, and the sound once it would overwrite a collaborator's", () => {
  const { ledger, write } = rig()
  const keys = ['name', 'pluginState', 'vp:0123abcd.1']
  ledger.shareFailed(SHARE, GONE, PROBLEM)
  deepEqual(ledger.heldAtSubmit('synth', keys), keys.slice(2))
  write('resync')
  deepEqual(ledger.heldAtSubmit('synth', keys), keys.slice(1))
})

test('a share that a new pairing cut is made again', async () => {
  const { ledger, calls, restart, back } = rig()
  ledger.shareFailed(SHARE, GONE, PROBLEM)
  back()
  await restart()
  ledger.reshareEnded(SHARE)
  back()
  deepEqual(calls, ['reshare', 'pass', 'reshare'])
})

test('a plug-in that was moved in its rack while its sound was shared is sorted out again', () => {
  for (const theirs of [false, true]) {
    const { ledger, write, back } = rig()
    const moved = { ...SHARE, slot: '0.1' }
    ledger.shareFailed({ ...SHARE, slot: '0.0' }, GONE, PROBLEM)
    if (theirs) write('resync', nestedSoundKey('0123ab', '0.0', 's'))
    back()
    ledger.rackRearranged('synth', '4567cd', new Map([['0.0', '0.1']]))
    equal(ledger.inConflict(moved), theirs)
    ledger.reshareEnded(moved)
    deepEqual(
      ledger.entries().sent.map(({ slot }) => slot),
      ['0.1'],
    )
  }
})

test('the person hears once that another value replaced a lost first one', async () => {
  const { ledger, world, calls, write, restart, back } = rig()
  await ledger.owe(SHA, '/drive/copy', SHARE)
  await restart()
  ledger.noteOwed(SHARE)
  world.found = 'other'
  back()
  equal(ledger.holdFetch(SHA, 'synth'), true)
  write('local')
  ledger.reshareEnded(SHARE)
  deepEqual([calls, ledger.holdFetch(SHA, 'synth')], [['reshare', 'sharedInstead'], false])
})

test('owed files are written when they change, and lead back to a value that the relay has', async () => {
  const { ledger, world, saved } = rig()
  await ledger.owed.flushOwed()
  world.prev = EARLIER
  for (const path of ['/drive/a', '/drive/a', '/drive/b']) await ledger.owe(SHA, path, SHARE)
  deepEqual(
    saved.map(({ at }) => at[SHA]),
    ['/drive/a', '/drive/b'],
  )
  world.prev = { pluginState: { sha256: SHA, name: 'state', size: 1 } }
  await ledger.owe('c'.repeat(64), '/drive/c', SHARE)
  deepEqual(ledger.owed.owedOf('c'.repeat(64))?.prev, EARLIER)
})
