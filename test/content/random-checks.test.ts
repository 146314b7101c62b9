// Sounds that need a library are picked, copied and moved while each person's copy of the library, and
// their plug-in, change and go. Once everyone has everything, every Live plays the session's sounds.
import { deepEqual } from 'node:assert/strict'
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { innerPlugins } from '../../app/engine/context/index.ts'
import { assertSameSets, band, unlessRefused } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { KIT, checking, contentOn, install } from './checks.testing.ts'

const SEEDS = (process.env.CONTENT_SEEDS ?? '1').split(' ').map(Number)
const ACTIONS = 40
const NOVA = { className: 'PluginDevice', name: 'Nova' }
const RACK = { device: 'Instrument Rack', chains: [{ name: 'A', devices: [NOVA] }] }
const ARPEGGIATOR = { className: 'MidiArpeggiator', name: 'Arpeggiator' }

for (const seed of SEEDS) {
  test(`whatever was lacked and held off meanwhile, all Sets end alike (seed ${seed})`, async (t) => {
    const people = { ann: checking(), ben: checking(), cy: checking() }
    const { ann, ben, cy, clock, random, settle } = await band(t, { seed, people, onDisk: true })
    const musicians = [ann, ben, cy]
    // The patches name one place, behind which each computer has a folder of its own.
    const kit = join(ann.computer.homeDir, '..', 'Libraries', 'Kit')
    mkdirSync(kit, { recursive: true })
    const drums = Object.keys(KIT).map((name) => `sample="${join(kit, name)}"`)

    const give = (who: Musician, files: Record<string, string>, plugin = {}): void => {
      rmSync(join(who.computer.homeDir, 'Kit'), { recursive: true, force: true })
      install(who.computer, 'Kit', files)
      who.computer.render.install({ name: 'Nova', ...plugin })
      contentOn(who).checkAgain()
    }
    const enter = async (who: Musician, begin?: Promise<void>): Promise<void> => {
      await begin
      contentOn(who).setAllowed([kit])
    }
    for (const who of musicians) {
      who.computer.render.settings.paths = { [kit]: join(who.computer.homeDir, 'Kit') }
      await enter(who)
      give(who, who === cy ? {} : KIT)
    }
    for (const device of [{ device: 'Nova', plugin: true, kind: 'instrument' } as const, RACK])
      await ann.do.load({ track: await ann.do.addTracks({}), ...device })
    await settle(20)

    const act = async (who: Musician): Promise<unknown> => {
      const { do: hand, live, session, computer } = who
      const devices = [...live.set.tree.all()].filter(({ type }) => type === 'device')
      const racks = devices.filter(({ inside }) => inside?.chains?.length)
      const plugins = [
        ...devices.filter(({ props }) => '_pstate' in props).map(({ id }) => ({ id })),
        ...racks.flatMap(({ id }) =>
          innerPlugins(session.sync.shadow.get(id)).map(({ path: inner }) => ({ id, inner })),
        ),
      ]
      if (racks.length === 0 || plugins.length === 0)
        return hand.load({ track: live.set.tree.order('tracks')[0]!, ...RACK })
      const [device, plugin, rack] = [
        random.pick(devices),
        random.pick(plugins),
        random.pick(racks),
      ]
      const pick = async (sound: string): Promise<void> => {
        await hand.openWindow(plugin)
        await hand.pickSound({ ...plugin, sound })
        await hand.openWindow({ ...plugin, open: false })
      }
      const save = () => hand.save({ path: join(computer.homeDir, 'Song.als') })
      const path = innerPlugins(session.sync.shadow.get(rack.id))[0]?.path
      return random.pick<() => unknown>([
        () => pick([`drums ${random.int(3)}`, ...drums].join(' ')),
        () => pick(`plain ${random.int(3)}`),
        () => give(who, random.pick([KIT, {}, { ...KIT, 'snare.wav': 'another snare' }])),
        () => give(who, KIT, random.pick([{ version: '2.0' }, { dllsMissing: ['a.dll'] }])),
        () => hand.turnOn(plugin),
        () => hand.set({ id: device.id, props: { 'p:0': random.int(2) } }),
        () => hand.addInner({ id: rack.id, at: '0.0', device: ARPEGGIATOR }),
        () => path && hand.moveInner({ id: rack.id, from: path, to: '0.0' }),
        () => devices.length < 6 && hand.duplicate({ id: rack.parent! }),
        () => devices.length > 3 && hand.erase({ id: device.id }),
        () => computer.network.drop(),
        () => save().then(() => who.restartLive()),
        () =>
          save()
            .then(() => who.leave())
            .then(() => who.restartLive())
            .then(() => enter(who, who.join())),
      ])()
    }
    for (let done = 0; done < ACTIONS; done++) {
      await clock.finish(unlessRefused(() => act(random.pick(musicians))))
      await clock.runAsync(random.pick(['100 ms', '1 s', '10 s', '40 s']))
    }

    await settle(60)
    for (const { session } of musicians) {
      session.sync.conflicts.keep('theirs', 'all')
      await settle()
    }
    for (const who of musicians) give(who, KIT)
    await clock.runAsync('12 min')
    for (const who of musicians) contentOn(who).checkAgain()
    await settle(60)
    for (const who of musicians) {
      const lacking = contentOn(who)
        .explain()
        .filter(({ status, hold }) => status !== 'same' || hold !== 'none')
      deepEqual(lacking, [], who.name)
    }
    assertSameSets(ann, ben, cy)
  })
}
