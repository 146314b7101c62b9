import { deepEqual, equal, match } from 'node:assert/strict'
import { readdirSync } from 'node:fs'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { noopLogger } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { thisComputer } from '../../live/index.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { SetNameFollower } from './set-name-follower.ts'
import type { SaveAbility, SetNameDeps } from './types.ts'

/** A guest with an unsaved Set in a session whose Set is called "Jam". Live refuses with `refusals`. */
async function guest(t: TestContext, given: Partial<SetNameDeps>, refusals: string[] = []) {
  const base = temporaryFolder(t)
  const clock = new ManualClock()
  const set: { path?: string } = {}
  const notices: string[] = []
  const follower = new SetNameFollower({
    computer: thisComputer({ clock, homeDir: base, env: {} }),
    log: noopLogger,
    doc: () => ({ name: 'Jam', title: false }),
    share: () => true,
    live: () => set,
    ready: () => true,
    async saveAs(path) {
      const code = refusals.shift()
      if (code) throw Object.assign(new Error(code), { code })
      return { path: (set.path = path) }
    },
    can: async () => ({ saveAs: true }),
    busy: () => false,
    working: () => false,
    base: async () => base,
    fallback: () => null,
    report: (event) => event.kind === 'notice' && notices.push(event.body),
    ...given,
  })
  follower.start('guest')
  await clock.runAsync(1)
  const status = (): string => [follower.view().state, follower.view().detail].join(' ').trim()
  return { base, clock, follower, notices, status }
}

test('a save waits for the person, the session and Live, and freezing waits a minute for it', async (t) => {
  const waits = new Set(['busy', 'working', 'starting'])
  const { clock, follower, status } = await guest(
    t,
    {
      busy: () => waits.has('busy'),
      working: () => waits.has('working'),
      can: async () => (waits.has('starting') ? { state: 'starting' } : { saveAs: true }),
    },
    ['recording'],
  )
  equal(follower.savingFirst(), true)
  await clock.runAsync('1 min')
  equal(follower.savingFirst(), false)
  const seen = [status()]
  for (const wait of [...waits, 'recording']) {
    waits.delete(wait)
    await clock.until(() => status() !== seen.at(-1) && status() !== 'saving', '6 s')
    seen.push(status())
  }
  deepEqual(seen, [
    'waiting at your next pause in Live',
    "waiting once the session's changes are in your Live",
    'waiting Vantoro is starting in your Live',
    'waiting once Live stops recording',
    'same',
  ])
})

test('a refused save is told once, leaves no folder, and is tried again after five minutes', async (t) => {
  const { base, clock, follower, notices, status } = await guest(t, {}, ['exists', 'exists'])
  await clock.runAsync('299 s')
  equal(status(), 'differs another file already has that name there')
  deepEqual([readdirSync(base), follower.savingFirst()], [[], false])
  await clock.runAsync('2 s')
  equal(status(), 'same')
  deepEqual(notices, ['Another file already has that name there. Your Set keeps its name.'])
})

test('a session that is renamed again and again has few files saved', async (t) => {
  const set: { path?: string } = {}
  const names = new Set<string>()
  let name = ''
  const { clock, follower } = await guest(t, {
    doc: () => ({ name, title: false }),
    live: () => set,
    async saveAs(path) {
      names.add(path)
      return { path: (set.path = path) }
    },
  })
  const rename = async (times: number): Promise<number> => {
    for (let n = 0; n < times; n++) {
      name = `Jam ${names.size} ${n}`
      follower.onDoc()
      await clock.runAsync('30 s')
    }
    return names.size
  }
  equal(await rename(5), 5)
  equal(await rename(50), 10)
  await clock.runAsync('1 h')
  equal(names.size, 11)
})

test("a Live that can't save under another name says why", async (t) => {
  const cases: [SaveAbility, RegExp][] = [
    [{ state: 'unsupported-os' }, /on Windows only for now/],
    [{ state: 'ready', gen: 379 }, /out of date/],
    [{}, /out of date/],
    [{ state: 'ready', gen: 380 }, /can't save a Set in this version/],
  ]
  for (const [ability, reason] of cases) {
    const { clock, notices } = await guest(t, { can: async () => ability })
    await clock.runAsync('11 min')
    equal(notices.length, 1)
    match(notices[0]!, reason)
  }
})
