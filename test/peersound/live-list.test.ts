// Through whole services, as the plug-in list and the settings are theirs.
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { installedPlayerPath } from '../../app/engine/peersound/index.ts'
import { listedPlugins, runScanner } from '../../stand-ins/live/index.ts'
import type { LiveOptions } from '../../stand-ins/live/index.ts'
import { apps } from '../service/apps.ts'
import { playersOn, scoreOn, synthTrack } from './peer-sound.testing.ts'

/** Ben's computer has Live's database and scanner, and his Live no plug-ins. */
async function duo(t: TestContext, live: LiveOptions) {
  // Rendering is on for both, but only Ann's Live starts with Nova and Hall, so whatever Ben ends
  // up with has to come from installs made during the test.
  const made = await apps(t, { ann: { render: true, live: { plugins: ['Nova', 'Hall'] } } })
  // Ben joins the world without a running Live, because the scanner and the database have to be in
  // place before `startLive` below.
  const ben = await made.add('ben', { render: true, live: false, platform: 'darwin' })
  const { computer } = ben
  const database = join(
    computer.homeDir,
    'Library/Application Support/Ableton/Live Database/Live-plugins-1.db',
  )
  const scanner = computer.writeFile('scanner', '')
  // The variable and the command table use the same path, so running the scanner at that path ends
  // up in `runScanner`.
  computer.env.KESTRIN_LIVE_PLUGIN_SCANNER = scanner
  computer.commands.set(scanner, runScanner)
  listedPlugins(database, 'vst3')
  await computer.clock.finish(computer.startLive({ ...live, pluginList: database }))
  await made.settle()
  await made.ann.call('session.host')
  await ben.call('session.join', { link: made.ann.link })
  await made.settle()
  // Counts Ben's problems whose fields, as JSON, contain the part. A double quote in the part
  // would have to be written escaped, as JSON has it; an apostrophe matches as it is.
  const logged = (part: string): number =>
    made.logged.filter(
      ({ who, message, fields }) =>
        who === 'ben' && message === 'problem' && JSON.stringify(fields ?? {}).includes(part),
    ).length
  return { ...made, ben, database, logged }
}

test('an installed plug-in lands in Live, and a switch that the person turned off stays off', async (t) => {
  const { ann, ben, database, settle, logged } = await duo(t, { pluginFormatsOff: ['vst3'] })
  ben.computer.render.install({ name: 'Nova' })
  ben.computer.render.install({ name: 'Hall' })
  const { track, device } = await synthTrack(ann)
  await settle()
  // Hall is installed too, but only Nova is listed, as the band's track uses nothing else so far.
  assert.deepEqual(
    [listedPlugins(database, 'vst3'), ben.live.set.tree.has(device)],
    [['Nova'], true],
  )
  // With the real device in Ben's set, nothing plays in its place.
  assert.deepEqual([ben.live.addOns.shadows.size, playersOn(ben, track)], [0, []])
  assert.equal(logged('To load Nova, Vantoro turned on'), 1)
  assert.deepEqual(ben.stored('cache/render/live-switches.json'), { on: ['vst3'], declined: [] })

  // Turning the switch off by hand moves vst3 from `on` to `declined`, and the stored file keeps
  // that choice.
  await ben.do.pluginSwitch({ format: 'vst3', on: false })
  // Hall gives a fresh reason to turn the format on, which the declined entry has to outweigh.
  await ann.do.load({ track, device: 'Hall', plugin: true })
  await settle()
  assert.equal(ben.live.pluginList.gates.vst3, false)
  assert.deepEqual(ben.stored('cache/render/live-switches.json'), { on: [], declined: ['vst3'] })
  assert.ok(ben.state.notices.some(({ body }) => body?.includes('so Vantoro leaves it off')))
})

test('a plug-in that is installed in mid-session lands in Live though its person works on', async (t) => {
  const { ann, ben, clock, settle } = await duo(t, {})
  const { device } = await synthTrack(ann)
  await settle()
  // Click after click.
  t.after(
    clock.every(500, () => {
      // Input comes every 500 ms until the test ends, so Ben is never idle for long.
      ben.live.inputTracker.hold()
      ben.live.inputTracker.release()
    }),
  )
  // The track arrived before this install, so Nova has to be added to a set that already lacks it.
  ben.computer.render.install({ name: 'Nova' })
  await clock.until(() => ben.live.set.tree.has(device), '11 min')
  await settle()
  assert.deepEqual(ben.state.notices, [])
})

/**
 * On Windows `skip` is the reason text; elsewhere it is false and the test runs.
 */
const onMac = { skip: process.platform === 'win32' && "it is a Mac's Player" }

test(
  'an installed Player that Live has not found is added, and the settings reach the running session',
  onMac,
  async (t) => {
    const { ann, ben, clock, settle, logged } = await duo(t, { player: false })
    // Turned off before Nova is installed, so that the plug-in stays out of Live until the setting
    // changes below.
    await ben.call('settings.update', { addPluginsToLive: false })
    ben.computer.writeFile(
      join(installedPlayerPath(ben.computer), 'Contents/MacOS/Kestrin Player'),
      'code',
    )
    ben.computer.render.install({ name: 'Nova' })
    const { track, device } = await synthTrack(ann)
    await clock.runAsync('200 s')
    // One problem is logged over the whole 200 s, not one for each attempt.
    assert.deepEqual([ben.live.addOns.shadows.size, logged("but Live hasn't found it yet")], [1, 1])

    await ben.call('settings.update', { hearPlugins: false })
    await settle()
    assert.equal(ben.live.addOns.shadows.size, 0)
    // Ben's Live isn't restarted in between, so both settings must take effect in the session that
    // is running.
    await ben.call('settings.update', { hearPlugins: true, addPluginsToLive: true })
    await settle()
    assert.deepEqual([ben.live.pluginList.hasPlayer, ben.live.set.tree.has(device)], [true, true])
    // `scoreOn` also gives an empty list when the track has no Player, so this holds once the real
    // device has taken over.
    assert.deepEqual(scoreOn(ben, track), [])
  },
)
