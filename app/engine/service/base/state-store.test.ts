import { deepEqual, equal } from 'node:assert/strict'
import { test } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import type { AppState } from '../types/index.ts'
import { StateStore } from './state-store.ts'

function openStore() {
  const clock = new ManualClock()
  const published: AppState[] = []
  const state = { rev: 0, notices: [], pending: null } as Partial<AppState> as AppState
  const store = new StateStore(state, {
    clock,
    beforePublish() {},
    publish: (copy) => published.push(copy),
  })
  store.open()
  return { clock, store, published }
}

test('a burst of changes is one publish, which later changes leave alone, and no change is none', () => {
  const { clock, store, published } = openStore()
  const pending = store.setPending('host', 'first')
  clock.run('49 ms')
  store.changed()
  equal(published.length, 0)
  clock.run('1 ms')
  store.changed()
  clock.run('1 s')
  pending.step = 'second'
  store.changed()
  store.close()
  store.changed()
  clock.run('1 s')
  deepEqual(
    published.map(({ rev, pending: shown }) => [rev, shown?.step]),
    [[1, 'first']],
  )
})

test("equal notices are one, the oldest falls off, and a session's go with it", () => {
  const { store } = openStore()
  const add = (n: number, ofSession: boolean) =>
    store.notice({ level: 'info', title: 'T', body: String(n) }, ofSession)
  for (let n = 1; n <= 21; n++) add(n, n > 3)
  equal(add(3, true), 'n3')
  store.removeSessionNotices()
  deepEqual(
    store.state.notices.map(({ id }) => id),
    ['n3', 'n2'],
  )
})

test('dozens of alike notices leave the others what they have to read', () => {
  const { store } = openStore()
  const add = (title: string, body = '') => store.notice({ level: 'info', title, body })
  add("“Song” wasn't merged")
  for (let n = 1; n <= 40; n++) add("Live didn't take a change", `Plug-in ${n} isn't installed`)
  add('Update Vantoro')
  const titles = store.state.notices.map(({ title }) => title)
  deepEqual(
    [titles.length, titles[0], titles.at(-1)],
    [20, 'Update Vantoro', "“Song” wasn't merged"],
  )
})
