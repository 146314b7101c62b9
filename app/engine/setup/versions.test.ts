import assert from 'node:assert/strict'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { test } from 'node:test'
import { parseEdition } from '../live/index.ts'
import { temporaryFolder } from '../temporary-folder.testing.ts'
import { editionNotice } from './edition-notice.ts'
import { kindRefusal, liveMaxDevicesIn, maxDeviceRuns } from './editions.ts'
import { additionsBetween, missingDeviceMessage } from './live-12.ts'
import { liveSupportRefusal, refusedLive, requireLiveVersion } from './live-refusals.ts'
import { compareLive, newestLive, parseLiveVersion } from './live-version.ts'
import { ownHelperNotice } from './native-helper.ts'
import { peerLiveView, versionNotice } from './peer-versions.ts'

test('versions are read from any text and compared', () => {
  assert.deepEqual(parseLiveVersion('Ableton Live 12.1.5 Suite')?.text, '12.1.5')
  assert.deepEqual(parseLiveVersion('12.2 Beta 3'), { parts: [12, 2], pre: 3, text: '12.2 Beta 3' })
  const order = ['12.0.25', '12.1b1', '12.1b2', '12.1', '12.1.1', '12.10']
  for (const [at, version] of order.slice(1).entries()) {
    assert.equal(compareLive(order[at], version), -1, version)
    assert.equal(compareLive(version, order[at]), 1, version)
  }
  assert.equal(compareLive('12.1', '12.1.0'), 0)
  assert.equal(compareLive('12', 'none'), null)
  assert.equal(newestLive([null, 'x', '12.1', '12.1.0', '12.0']), '12.1')
})

test('lists the features that an older Live lacks', () => {
  const lacks = (from: string, to: string) => additionsBetween(from, to).length
  assert.deepEqual(
    [lacks('12.0.25', '12.2.1'), lacks('12.1.0', '12.1.9'), lacks('12.2', '12.1')],
    [9, 0, 0],
  )
  assert.equal(
    missingDeviceMessage('Drums › Kit', 'DrumCell', '12.0.10'),
    "Drums › Kit is Drum Sampler, which Live 12.1 added: your Live 12.0.10 hasn't got it, so it isn't " +
      'made here. It stays in the session for everyone, and your Live plays the track without it. ' +
      'Update Live to 12.1 or later to have it.',
  )
  assert.equal(missingDeviceMessage('', 'DrumCell', '12.1'), null)
  assert.equal(missingDeviceMessage('', 'DrumCell', 'new'), null)
})

test('the notice for mixed Live versions says who misses what', () => {
  const person = (name: string, version: string, helper: string, me = false) => ({
    name,
    me,
    live: { version, helper },
  })
  const mia = person('Mia', '12.3.8', 'unsupported-os')
  const me = person('Ben', '12.4.16', 'ready', true)
  const notice = versionNotice([mia, me])!
  assert.match(
    notice.body,
    /^Mia has Live 12\.3\.8, which hasn't got the new Erosion, .* and Link Audio \(Live 12\.4\.16 has\)\. /,
  )
  assert.match(
    notice.body,
    / Vantoro doesn't run fully in Mia's Live \(Mia's Mac\), so clip fades .* don't reach it\. What/,
  )
  const sameVersion = { ...mia, live: { ...mia.live, version: '12.4.16' } }
  assert.equal(versionNotice([sameVersion]), null)
  assert.equal(
    versionNotice([
      { ...sameVersion, me: true },
      { ...me, me: false },
    ]),
    null,
  )
  assert.deepEqual(
    peerLiveView(mia.live, '12.4.16', false).helper,
    "Vantoro works fully in Live on Windows only for now (they're on a Mac)",
  )
  assert.match(
    ownHelperNotice({ version: '12.4.1', helper: 'unsupported-live' })!.body,
    /Updating Live to 12\.4\.17 turns them on\.$/,
  )
})

test('a Live that cannot take part is refused with a reason', async (t) => {
  const refusal =
    "Vantoro needs Live 12, and this computer's Live is 11.3.21. Open Live 12 instead."
  assert.equal(liveSupportRefusal('11.3.21'), refusal)
  assert.equal(liveSupportRefusal('Live'), null)
  assert.throws(() => requireLiveVersion('12.1', 13), { code: 'live_version' })
  assert.equal(
    kindRefusal('full', 'intro'),
    'This session is for Live Standard and Suite, and your Live is Intro. Live Intro works in sessions with other Live Intro users.',
  )
  const home = temporaryFolder(t)
  const computer = { processExists: (pid: number) => pid === 7 }
  const note = (pid: number) =>
    writeFile(join(home, 'live-refused.json'), JSON.stringify({ version: '11.3', major: 11, pid }))
  assert.equal(refusedLive(home, computer), null)
  await note(7)
  assert.deepEqual(refusedLive(home, computer), { version: '11.3', major: 11 })
  await note(8)
  assert.equal(refusedLive(home, computer), null, 'it has ended')
})

test('the notice names the devices that an edition lacks', () => {
  const intro = parseEdition({ source: 'helper', product: 'intro', has: { maxForLive: false } })
  assert.deepEqual(
    ['LFO', 'Shaper', 'Other'].map((name) => maxDeviceRuns(intro, name)),
    [true, false, false],
  )
  assert.deepEqual(liveMaxDevicesIn('intro'), [
    'Expression Control',
    'LFO',
    'MIDI Monitor',
    'MPE Control',
  ])
  const found = (name: string, max?: true) => ({ key: name, name, ...(max && { max }) })
  assert.equal(
    editionNotice('Kit', [found('Shaper', true), found('LFO', true)], 'Live Lite', true, true),
    'A collaborator added “Kit”, with the Max for Live device “Shaper” and the Max for Live device ' +
      "“LFO” inside, which your Live Lite doesn't include: Live doesn't run their patches here, and may " +
      "open this Set in its demo mode (no saving) until they're removed. Deleting them here deletes them for " +
      "everyone. Vantoro closes Live's message about them for you",
  )
})
