/*
 * Checks how a feed folds edits into entries and how long a start stays quiet. The feed tests
 * apply document ops, turn the changes into lines with `summarizeChanges` and read `feed.items`
 * afterwards. Time is a plain number that the tests move themselves, so none of them waits.
 */
import { deepEqual, equal } from 'node:assert/strict'
import { test } from 'node:test'
import { Doc, summarizeChanges } from '@vantoro/core'
import type { DocOp, NodeType, Props } from '@vantoro/core'
import { ActivityFeed, StartQuiet } from './activity-feed.ts'

const ann = { name: 'Ann', color: '#ff0000', me: false }
const create = (id: string, type: NodeType, parent: string, props: Props): DocOp => ({
  op: 'create',
  id,
  type,
  parent,
  props,
  ...(type === 'track' && { order: 'a0' }),
})

function feedOnSong() {
  const time = { now: 0 }
  const doc = Doc.empty()
  doc.apply(create('t001', 'track', 'song', { kind: 'midi', name: 'Keys', volume: 0.5 }))
  doc.apply(
    create('c001', 'clip', 't001', { view: 'arrangement', kind: 'midi', start: 0, length: 4 }),
  )
  const feed = new ActivityFeed({ now: () => time.now })
  const edit = (op: DocOp): void => {
    const result = doc.apply(op)
    if (result.status !== 'applied') throw new Error(JSON.stringify(result))
    // The clock moves before the feed is told, so the first edit is at 200 and the 30th at 6000.
    time.now += 200
    feed.add({ kind: 'edit', actor: ann, lines: summarizeChanges(doc, result.changes) })
  }
  return { time, feed, edit }
}

test('one knob turned 30 times is one entry, until 8 s pass without it', () => {
  const { time, feed, edit } = feedOnSong()
  for (let turn = 1; turn <= 30; turn++)
    edit({ op: 'set', id: 't001', props: { volume: turn / 100 } })
  deepEqual(
    feed.items.map(({ count, since }) => [count, since]),
    [[30, 200]],
  )
  // The next edit lands at 14,200, which is 8200 ms after the entry's latest change.
  time.now += 8000
  edit({ op: 'set', id: 't001', props: { volume: 0.9 } })
  equal(feed.items.length, 2)
})

test('notes that are added and removed again leave no entry', () => {
  const { feed, edit } = feedOnSong()
  for (const id of ['n001', 'n002']) {
    edit(create(id, 'note', 'c001', { pitch: 60, start: 0, duration: 1, velocity: 100 }))
  }
  equal(feed.items[0]?.text.startsWith('added 2 notes'), true)
  for (const id of ['n001', 'n002']) edit({ op: 'delete', id })
  deepEqual(feed.items, [])
})

test('a start is quiet until 5 s after its last entry once it is ready', () => {
  const quiet = new StartQuiet(0)
  equal(quiet.own(20_000), true)
  quiet.markReady(21_000)
  // Each call counts as activity: 30,000 is 5000 after the call before it, and 30,001 stays false
  // though just 1 ms has passed.
  deepEqual(
    [25_000, 30_000, 30_001].map((now) => quiet.own(now)),
    [true, false, false],
  )
})
