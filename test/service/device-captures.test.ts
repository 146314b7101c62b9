import assert from 'node:assert/strict'
import { test } from 'node:test'
import { apps } from './apps.ts'

test('the window lists the tracks that others wait for, renders one, and stops when told to', async (t) => {
  const { ann, ben, settle } = await apps(t, { ann: { live: { plugins: ['Hall'] } }, ben: {} })
  assert.equal(
    await ann.call('capture.renderNow', { trackId: 't' }),
    'Render now works in a session.',
  )
  await ann.call('session.host')
  await ben.call('session.join', { link: ann.link })
  await settle()
  const { live } = ann.computer
  const { clock } = ann.computer
  const track = await clock.finish(live.do.addTracks({}))
  await clock.finish(live.do.load({ track, device: 'Operator' }))
  await clock.finish(live.do.load({ track, device: 'Hall', plugin: true }))
  const notes = [{ pitch: 69, start: 0, duration: 1, velocity: 100 }]
  await clock.finish(
    live.do.addClips({ track, props: { view: 'arrangement', start: 0, length: 2 }, notes }),
  )
  await settle()
  const waiting = () =>
    ann.state.session?.captures?.items.map(({ trackId, arrangement }) => [trackId, arrangement])
  assert.deepEqual(waiting(), [[track, 1]])
  assert.match(await ann.call('capture.renderNow', { trackId: track }), /^Live rendered /)
  await settle()
  assert.deepEqual(waiting(), [[track, 0]])
  await ann.call('settings.update', { captureDevices: false })
  await settle()
  assert.deepEqual([waiting(), live.addOns.players], [undefined, []])
})
