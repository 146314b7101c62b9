import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import { NetWatch } from './index.ts'

test('another network is noticed within seconds, and a wake-up counts before it', () => {
  const clock = new ManualClock()
  const noticed: string[] = []
  let network = 'en0/10.0.0.7'
  const addresses = (): string => {
    if (network === '') throw new Error('no interfaces')
    return network
  }
  const watch = new NetWatch((what) => noticed.push(what), { clock, addresses })
  watch.start()
  watch.start()
  clock.run('1 min')
  assert.deepEqual(noticed, [])

  network = 'en0/192.168.1.20'
  clock.run('3 s')
  assert.deepEqual(noticed.splice(0), ['network'])
  network = ''
  clock.run('3 s')
  assert.deepEqual(noticed, [])

  // Asleep for a minute: time went on, timers did not.
  network = 'en0/10.0.0.7'
  clock.setWall(clock.now() + 60_000)
  clock.run('3 s')
  assert.deepEqual(noticed.splice(0), ['wake'])

  clock.setWall(clock.now() - 3_600_000)
  clock.run('6 s')
  assert.deepEqual(noticed, ['wake'])
  watch.stop()
  assert.equal(clock.pending, 0)
})
