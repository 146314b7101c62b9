/*
 * Drives a Borrower with a hand-moved clock and a list that collects what it sends. The tests play
 * the lender: they feed in messages through onMessage, then look at the messages sent or at the
 * number of states taken. Time passes only through clock.run, so the flush, the pings and the
 * timeouts happen at exact moments.
 */
import { deepEqual, equal } from 'node:assert/strict'
import { test } from 'node:test'
import { noopLogger } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { Borrower } from './borrower.ts'
import type { LendMessage, LenderBody } from './messages.ts'
import { Picture, codeRect } from './picture-coding.ts'

const DEV = 'd001'
const STATE = {
  k: 'state',
  ref: { sha256: 'a'.repeat(64), name: 'a', size: 1 },
  id: '',
  sig: '',
} as const

/**
 * With random at 0 the first borrow gets number 1, which is the default n in hear. The borrow
 * stays 'opening' until the test calls open.
 */
function opening() {
  const clock = new ManualClock()
  const sent: LendMessage[] = []
  const borrower = new Borrower({
    send: (_to, head) => sent.push(head) > 0,
    submitState: () => true,
    peerName: () => 'Ann',
    view: () => {},
    changed: () => {},
    log: noopLogger,
    clock,
    random: () => 0,
  })
  borrower.open(DEV, 'ann')
  const hear = (body: LenderBody, from = 'ann', n = 1) =>
    borrower.onMessage(from, { ...body, dev: DEV, n }, new Uint8Array())
  const open = () => hear({ k: 'opened', name: 'Nova', W: 4, H: 4 })
  return { clock, sent, borrower, hear, open }
}

test('moves merge, input goes in messages of 64, and notes never overtake it', () => {
  const { clock, sent, borrower, open } = opening()
  open()
  const [move, key] = [(x: number) => ['m', 'move', x], ['k', 'down']]
  // Empties the list of sent messages, so each call sees only what came since the last one.
  const lists = () => sent.splice(0).flatMap((head) => ('e' in head ? [head.e] : []))
  borrower.input(DEV, [move(1), move(2)])
  borrower.input(DEV, [move(3), key, move(4)])
  clock.run('16 ms')
  deepEqual(lists(), [[move(3), key, move(4)]])
  // 150 events make 64, 64 and 22. The clock doesn't move here: notes itself flushes them ahead of
  // its single event.
  borrower.input(DEV, Array(150).fill(key))
  borrower.notes(DEV, [['off', 60, 0]])
  deepEqual(
    lists().map(({ length }) => length),
    [64, 64, 22, 1],
  )
})

// The states sent before opening, from another peer and with number 0 don't count. The one 10 s
// after the end does, and the one at 20 s is too late, so the count stays 1.
test("a state counts only from this borrow's lender, once it is open and until 15 s after its end", () => {
  const { clock, borrower, hear, open } = opening()
  hear(STATE)
  open()
  hear(STATE, 'cy')
  hear(STATE, 'ann', 0)
  hear({ k: 'closed', code: 'idle', why: '' })
  for (let i = 0; i < 2; i++) {
    clock.run('10 s')
    hear(STATE)
    equal(borrower.get(DEV)!.states, 1)
  }
})

test('a keyframe that does not come is asked for again, until it does', () => {
  const { clock, sent, borrower, open } = opening()
  open()
  const shown = new Picture(4, 4)
  shown.put(shown.whole, new Uint8Array(64).fill(9))
  const { rect, payload } = codeRect(shown, new Picture(4, 4), shown.whole, 'xd')[0]!
  const piece = { k: 'frame', dev: DEV, n: 1, W: 4, H: 4, ...rect, c: 'xd' } as const
  const asksAfter = (time: string) => (clock.run(time), sent.filter(({ k }) => k === 'key').length)
  // Number 2 after 0 is a gap, so the first ask goes out at once. The ping at 4 s repeats it,
  // between the looks at 3 s and 6 s.
  borrower.onMessage('ann', { ...piece, seq: 2 }, payload)
  deepEqual([asksAfter('3 s'), asksAfter('3 s')], [1, 2])
  borrower.onMessage('ann', { ...piece, seq: 3, key: true }, payload)
  equal(asksAfter('1 min'), 2)
})
