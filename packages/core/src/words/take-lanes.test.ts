import assert from 'node:assert/strict'
import { test } from 'node:test'
import { seededRandom } from '../testing/index.ts'
import { MIDI_CLIP, Session, create, envelope, notes } from './session.testing.ts'
import {
  clipSpan,
  isArrangementClip,
  laneLosers,
  laneWinners,
  spansOverlap,
  takeLaneIds,
  takeLaneMove,
} from './take-lanes.ts'

const clip = (id: string, start: number, length: number, take?: string) =>
  create('clip', id, { ...MIDI_CLIP, start, length, ...(take ? { take } : {}) })

function track(...clips: ReturnType<typeof clip>[]): Session {
  const session = new Session()
  session.edit(create('track', 't001', { kind: 'midi' }), create('take', 'k001'), ...clips)
  return session
}

test('where clips overlap the later one wins its lane', () => {
  const late = (order: string[]) => (id: string) => order.indexOf(id)
  const losers = (session: Session, ...order: string[]) => [
    ...laneLosers(session.ann, 't001', late(order)),
  ]
  // Clips that touch, or share less than a millionth of a beat, both stay.
  assert.deepEqual(losers(track(clip('aaaa', 0, 8), clip('bbbb', 8, 4)), 'aaaa', 'bbbb'), [])
  assert.deepEqual(losers(track(clip('aaaa', 0, 8), clip('bbbb', 7.9999995, 4)), 'aaaa'), [])
  assert.deepEqual(losers(track(clip('aaaa', 0, 8), clip('bbbb', 7.99, 4)), 'bbbb', 'aaaa'), [
    'bbbb',
  ])
  // What lies only under losers wins.
  const chain = track(clip('aaaa', 0, 4), clip('bbbb', 3, 4), clip('cccc', 6, 4))
  assert.deepEqual(losers(chain, 'cccc', 'bbbb', 'aaaa'), ['bbbb'])
  const [loser] = chain.ann.children('t001', 'clip').slice(1)
  const winners = laneWinners(chain.ann, loser!, new Set(['bbbb']))
  assert.deepEqual(
    winners.map(({ id }) => id),
    ['aaaa', 'cccc'],
  )
  // Without an order the greatest id wins; other lanes don't count.
  const lanes = track(clip('aaaa', 0, 4), clip('bbbb', 0, 4), clip('cccc', 0, 4, 'k001'))
  assert.deepEqual([...laneLosers(lanes.ann)], ['aaaa'])
})

test('losers are the same as when every clip is compared with every other', () => {
  const random = seededRandom(7)
  const clips = Array.from({ length: 200 }, (_, i) =>
    clip(`clip${i}`, random.int(300), random.pick([0, 1e-7, 1, 2, 5])),
  )
  const { ann } = track(...clips)
  const lateness = new Map(clips.map(({ id }) => [id, random.int(50)]))
  const late = (id: string): number => lateness.get(id)!
  const winners: string[] = []
  const expected = new Set<string>()
  const span = (id: string) => clipSpan(ann.get(id)!)
  for (const { id } of clips.toSorted(
    (a, b) => late(b.id) - late(a.id) || (a.id < b.id ? 1 : -1),
  )) {
    if (winners.some((winner) => spansOverlap(span(id), span(winner)))) expected.add(id)
    else winners.push(id)
  }
  assert.ok(expected.size > 20)
  assert.deepEqual(laneLosers(ann, 't001', late), expected)
})

test('a clip moves into a take lane of its own with all that it holds', () => {
  const session = track(clip('aaaa', 0, 8))
  session.edit(...notes('aaaa', 2), envelope('aaaa', 'mixer:pan'))
  const move = takeLaneMove(session.ann, 'aaaa', 'Take 1')!
  assert.deepEqual(takeLaneMove(session.ben, 'aaaa', 'Take 1'), move)
  session.edit(...move)
  const ids = takeLaneIds('aaaa')
  const { ben } = session
  assert.equal(ben.has('aaaa'), false)
  assert.equal(ben.get(ids.clip)!.props.take, ids.take)
  assert.deepEqual(
    ben
      .children(ids.clip)
      .map(({ type }) => type)
      .toSorted(),
    ['envelope', 'note', 'note'],
  )
  assert.deepEqual(
    ben.children('t001', 'take').map(({ id }) => id),
    ['k001', ids.take],
  )
  assert.equal(takeLaneMove(ben, 't001', 'Take 2'), null)
  assert.equal(isArrangementClip(ben.get('t001')), false)
})
