import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { DocOp } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { BuildGuard } from './build-guard.ts'

const echo: DocOp = { op: 'set', id: 'track', props: { volume: 1 } }
const known = (): boolean => true

function building() {
  const clock = new ManualClock()
  const world = { idle: true, input: { says: true, busy: false, held: false, front: true } }
  const events: string[] = []
  const guard = new BuildGuard({
    clock,
    input: () => world.input,
    idle: () => world.idle,
    again: () => events.push(`pass at ${clock.monotonic()}`),
    ended: (held, ms) => events.push(`ended at ${ms} with ${held}`),
  })
  guard.begin()
  return { clock, world, events, guard }
}

test("echoes are held; new nodes and the person's own edits are not", () => {
  const { clock, world, guard } = building()
  world.idle = false
  guard.noteMade('mine')
  assert.ok(guard.holds(echo, known))
  assert.ok(!guard.holds(echo, () => false))
  assert.ok(!guard.holds({ op: 'delete', id: 'mine' }, known))
  assert.ok(
    !guard.holds({ op: 'create', id: 'x', type: 'scene', parent: 'song', props: {} }, known),
  )

  for (const held of [true, false]) {
    world.input = { ...world.input, busy: held, held }
    guard.notePerson()
    if (held) clock.run('1 min')
  }
  clock.run(3999)
  assert.equal(guard.personAgo(), 3999)
  assert.ok(!guard.holds(echo, known))
  assert.ok(guard.holdsMaking(echo, known))
  clock.run(2)
  assert.ok(guard.holds(echo, known))
  assert.equal(guard.held, 3)
  assert.equal(Array.from({ length: 10 }, () => guard.rewrite('track')).filter(Boolean).length, 3)
})

test('a build ends after one last pass, after three while echoes come, or after 30 minutes', () => {
  const quiet = building()
  quiet.clock.run('1 min')
  assert.deepEqual(quiet.events, ['pass at 3250', 'ended at 6500 with 0'])
  assert.equal(quiet.clock.pending, 0)

  const echoing = building()
  echoing.clock.every(1100, () => echoing.guard.holds(echo, known))
  echoing.clock.run('1 min')
  assert.deepEqual(echoing.events.slice(2), ['pass at 9750', 'ended at 13000 with 11'])

  const busy = building()
  busy.world.idle = false
  busy.clock.run('1 h')
  assert.deepEqual(busy.events, ['ended at 1800250 with 0'])
})
