/*
 * Drives `createBridge` through fake channels whose answers and pushes the tests release by hand.
 * That lets them set the order in which an asked-for state and a pushed one arrive, and check what
 * each listener hears.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as settled } from 'node:timers/promises'
import { createBridge } from './index.ts'

/**
 * `answer` holds one resolver for each `invoke`, in the order of the calls, and `push` holds the
 * bridge's listener by channel.
 */
function page(argv: string[] = []) {
  const answer: ((value: unknown) => void)[] = []
  const push: Record<string, (value: unknown) => void> = {}
  const heard: string[] = []
  const api = createBridge(
    {
      invoke: () => new Promise((resolve) => answer.push(resolve as never)),
      on: (channel, listener) => void (push[channel] = listener as never),
    },
    { platform: 'freebsd', argv },
  )
  const listen = (name: string) => api.onState(({ rev }) => heard.push(name + rev))
  return { api, answer, push, heard, listen }
}

test('a listener gets the last state once, then every pushed one', async () => {
  const { answer, push, heard, listen } = page()
  listen('a')
  const removeB = listen('b')
  // The second request is answered first: `b` hears revision 1 and it becomes the latest state, so
  // the answer to `a` is dropped and `a` first hears revision 2.
  answer[1]!({ rev: 1 })
  answer[0]!({ rev: 1 })
  // Lets the pending promise callbacks finish, so that both answers are handled before the push.
  await settled()
  push.state!({ rev: 2 })
  removeB()
  // A state is known by now, so `c` hears revision 2 at once and no request is made.
  listen('c')
  push.state!({ rev: 3 })
  assert.deepEqual(heard, ['b1', 'a2', 'b2', 'c2', 'a3', 'c3'])
})

test('an answer that a pushed state overtook is dropped', async () => {
  const { answer, push, heard, listen } = page()
  listen('a')
  push.state!({ rev: 2 })
  answer[0]!({ rev: 1 })
  await settled()
  listen('b')
  assert.deepEqual(heard, ['a2', 'b2'])
})

test('a call always has an answer, and lending is there only when switched on', async () => {
  const { api, answer } = page()
  const call = api.call('session.leave')
  answer[0]!(undefined)
  assert.deepEqual(await call, { ok: false, message: "Vantoro didn't answer." })
  // A platform other than the three known ones is given as linux.
  assert.deepEqual([api.platform, 'onLend' in api], ['linux', false])
  assert.ok('onLend' in page(['--kestrin-lend']).api)
})
