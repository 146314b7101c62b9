import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseFocus } from '@vantoro/core'
import type { LaunchEvent } from '@vantoro/core'
import { captureRig } from '../capture.testing.ts'
import { SongMoves, heardAge, launchesToFire, ownToFireAgain } from './launch-order.ts'
import type { FollowedLaunch, SongMove } from './launch-order.ts'

test('moves are published only while their switch is on, at the relay time at which they are heard', (t) => {
  const { batch, capture, client, ctx, ids } = captureRig(t)
  ids.bind('here', 'midi')
  const stop = { what: 'stop', at: 0, t: 100 }
  const launch = [
    { ...stop, id: 'here', n: 1 },
    { ...stop, id: 'unknown', n: 2 },
  ]
  const go = { on: true, at: 4, n: 1, t: 100 }
  batch({
    focus: { trackId: 'here', playing: true, playhead: { at: 4, bpm: 120, t: 100 }, go, launch },
  })
  const always = { trackId: 'midi', playing: true, playhead: { at: 4, bpm: 120, t: 1100 } }
  assert.deepEqual(client.focus, always)

  const flip = ctx.switches.flip('launch', true, 'Ann')
  capture.advertise()
  assert.deepEqual(client.focus, { ...always, sync: { launch: flip } })
  launch.push({ ...stop, id: 'here', n: 3 })
  batch({ focus: { playing: true, go, launch } })
  const heard = { ...stop, id: 'midi', n: 3, t: 1120 }
  assert.deepEqual(client.focus, { playing: true, launch: [heard], sync: { launch: flip } })
  assert.deepEqual(capture.focusHere().go, { ...go, t: 1120 })
  assert.deepEqual([capture.launchMadeAt(1), capture.launchMadeAt(2)], [100, null])
})

test('neither a huge selection nor a field that the relay would refuse silences the rest', (t) => {
  const { batch, client } = captureRig(t)
  const range = { start: 0, end: 4, trackIds: Array.from({ length: 70 }, (_, at) => `track${at}`) }
  batch({ focus: { range, drag: range, cursor: 1e12, view: 'session' } })
  const cut = { ...range, trackIds: range.trackIds.slice(0, 64) }
  assert.deepEqual(parseFocus(client.focus), {
    playing: false,
    view: 'session',
    range: cut,
    drag: cut,
  })
})

test('solo stays local until its switch is on, and then the session takes this Live’s', (t) => {
  const { report, capture, ctx, submitted, sets } = captureRig(t)
  report('midi', { solo: true })
  assert.deepEqual(sets(), [])
  ctx.switches.flip('solo', true, 'Ann')
  capture.align('solo')
  assert.equal(submitted[0]?.kind, 'sync')
  assert.deepEqual(sets(), [{ solo: true }])
})

test('the song runs by the last start, and rests after a stop, in whatever order they are heard', () => {
  const by = 'ann'
  const early = { on: true, at: 0, n: 1, t: 5000, by, places: true }
  const late = { ...early, at: 64, t: 5600, by: 'ben' }
  const clip = { ...early, at: 9, t: 5700, places: false }
  const ends = (...moves: SongMove[]): unknown => {
    const song = new SongMoves()
    for (const move of moves) song.add(move)
    return [song.last?.on, song.place?.at]
  }
  const stop = { ...early, on: false, t: 5800 }
  assert.deepEqual(ends(late, early), ends(early, late))
  assert.deepEqual(ends(clip, late, early), [true, 64])
  assert.deepEqual(ends(stop, clip, late), [false, undefined])
  const jump = { at: 80, n: 3, t: 5650, by, places: true }
  assert.deepEqual(
    [ends(jump), ends(jump, late)],
    [
      [undefined, 80],
      [true, 80],
    ],
  )
  // Whoever launched this hadn't heard of the stop.
  assert.deepEqual(ends({ ...clip, t: 5900 }, stop, late), [true, 9])
  // Record and Play are pressed at once.
  assert.deepEqual(ends({ ...early, at: 32, n: 2 }, early), [true, 32])
  // The clock of whoever made the first is wrong.
  assert.deepEqual(ends({ ...stop, t: 9000 }, early), [true, 0])
  assert.deepEqual(
    [-501, -500, 2500, 2501].map((age) => heardAge(0, age)),
    [null, -500, 2500, null],
  )
})

test('the later launch of a track is fired again behind an earlier one that arrives after it', () => {
  const launch = (id: string, t: number, by: string, what = 'clip'): FollowedLaunch => ({
    move: { what: what as LaunchEvent['what'], id, at: 0, n: 1, t },
    by,
  })
  const trackOf = (clip: string): string => clip.slice(0, 1)
  const [early, late, elsewhere] = [
    launch('a1', 0, 'ann'),
    launch('a2', 800, 'ben'),
    launch('b1', 900, 'ben'),
  ]
  assert.deepEqual(launchesToFire([early], [late, elsewhere], trackOf), [early, late])
  assert.deepEqual(launchesToFire([late], [early], trackOf), [late])
  const again = (firedAt?: number) =>
    ownToFireAgain([late, elsewhere], [{ ...early, firedAt }], () => 50, trackOf)
  assert.deepEqual([again(), again(60), again(40)], [[late], [late], []])
  // Ben's own first clip was fired again just as he launched the next.
  const next = launch('a3', 820, 'ben')
  assert.deepEqual(
    ownToFireAgain([next], [{ ...late, firedAt: 60 }], () => 50, trackOf),
    [next],
  )
  // The scene would start track b again, which was stopped after it.
  const [scene, stop] = [launch('s1', 800, 'ben', 'scene'), launch('b', 900, 'ben', 'stop')]
  assert.deepEqual(launchesToFire([early], [scene, stop], trackOf), [early, scene, stop])
  assert.deepEqual(
    ownToFireAgain([scene, stop], [early], () => 50, trackOf),
    [scene, stop],
  )
})
