// A song as large as people mix, in whole apps on simulated computers. Ben lacks some of its plug-ins, whose sounds
// Ann's computer makes for him.
import { pause } from '@vantoro/core'
import { apps, saveAs } from '../test/service/apps.ts'
import type { App } from '../test/service/apps.ts'
import { picker, unlessRefused } from '../test/world/index.ts'
import type { Turn } from '../test/world/index.ts'
import { report } from './tools/index.ts'

const FILL = { tracks: 150, clips: 3000, notes: 50_000 }
/** One on each track; the last 60 are inside racks. */
const PLUGINS = Array.from({ length: 150 }, (_, n) => `Plug-in ${n}`)
/**
 * Tracks 0 to 89 carry their plug-in directly, tracks 90 to 149 inside a rack.
 */
const FIRST_IN_RACK = 90
/** All but 40. */
const BENS = PLUGINS.filter((_, n) => n % 15 >= 4)

const made = await apps(null, {
  ann: { render: true, live: { fill: FILL, plugins: PLUGINS } },
  ben: { render: true, live: { plugins: BENS } },
})
const { ann, ben, clock, random, logged } = made
const people = [ann, ben]

async function loadPlugins(): Promise<void> {
  // Track and plug-in are paired by position, so there must be at least as many names as tracks;
  // both are 150.
  for (const [n, track] of ann.live.set.tree.order('tracks').entries()) {
    const name = PLUGINS[n]!
    const plugin = { className: 'PluginDevice', name, kind: 'instrument' }
    await ann.do.load(
      n < FIRST_IN_RACK
        ? { track, device: name, plugin: true, kind: 'instrument' }
        : { track, device: 'Instrument Rack', chains: [{ name, devices: [plugin] }] },
    )
  }
}

const pickSound = async ({ do: hand }: App, id: string, sound: string): Promise<void> => {
  await hand.openWindow({ id })
  await hand.pickSound({ id, sound })
  await hand.openWindow({ id, open: false })
}

/**
 * A device without the property gives the text "undefined", which is no plug-in's name, so it is
 * passed over.
 */
const isPlugin = ({ insertName }: Record<string, unknown>): boolean =>
  PLUGINS.includes(String(insertName))
/**
 * At least two values, each a fresh draw, as `random` itself is called for every entry.
 */
const values = (): number[] => Array.from({ length: 2 + random.int(20) }, random)
/**
 * Six kinds of turn, one entry each. An entry looks up its target only when it is called, so it
 * also finds what earlier turns have added.
 */
const WORK: ((person: App, any: Turn['any']) => unknown)[] = [
  ({ do: hand }, any) => hand.drag({ id: any('track'), key: 'volume', values: values() }),
  ({ do: hand }, any) => hand.drag({ id: any('device'), key: 'p:1', values: values() }),
  ({ do: hand }, any) => hand.set({ id: any('note'), props: { velocity: 1 + random.int(127) } }),
  ({ do: hand }, any) => hand.duplicate({ id: any('clip') }),
  ({ do: hand }, any) =>
    hand.draw({ id: any('track'), target: 'mixer:volume', points: [[random.int(64), random()]] }),
  (person, any) => pickSound(person, any('device', isPlugin), `Patch ${random.int(100)}`),
]

async function work(person: App, minutes: number): Promise<void> {
  const any = picker(person.live, random, () => false)
  const end = clock.monotonic() + minutes * 60_000
  while (clock.monotonic() < end) {
    await unlessRefused(() => random.pick(WORK)(person, any))
    // The wait follows each turn, also a refused one. It moves the simulated time on towards the
    // end even when a turn itself takes none.
    await pause(clock, random.int(10_000))
  }
}

/**
 * The text has to equal the app's log message word for word. If that message changes, this count
 * stays at 0 and the limits below no longer measure anything.
 */
const checks = (): number =>
  logged.filter(({ message }) => message === "checked what a plug-in's sound needs").length

/** Of everybody together, their Lives and the session's server included. */
async function aMinute(
  what: string,
  minutes: number,
  [cpuMs, commands, kilobytes]: [cpuMs: number, commands: number, kilobytes: number],
): Promise<void> {
  // Three running totals, in the order of the limits: processor time of this whole process,
  // commands recorded by both Lives, and kilobytes on Ben's network alone.
  const costs = (): number[] => {
    const { user, system } = process.cpuUsage()
    const told = people.flatMap(({ live }) => live.record.filter((one) => one.what === 'command'))
    return [(user + system) / 1000, told.length, ben.computer.network.bytes / 1000]
  }
  const before = costs()
  await clock.runAsync(`${minutes} min`)
  // Only the growth since the start counts, divided by the minutes: 30,000 ms of processor time
  // over 5 minutes is 6,000 ms in a minute.
  const [cpu, sent, carried] = costs().map((cost, n) => (cost - before[n]!) / minutes)
  report(`${what}, processor time in a minute`, cpu!, 'ms', { atMost: cpuMs })
  report(`${what}, told to Live in a minute`, sent!, 'commands', { atMost: commands })
  report(`${what}, on the line in a minute`, carried!, 'kB', { atMost: kilobytes })
}

// The order matters: the song is complete and saved before it is hosted, and the link is read only
// once there is a session to join.
await loadPlugins()
await saveAs(ann, 'Song')
await ann.call('session.host')
await ben.call('session.join', { link: ann.link })
// At first each plug-in is checked on both computers.
await clock.runAsync('15 min')
/**
 * Started but not awaited, since the clock stands still until the measurement on the next line
 * runs it. The work thus falls into the measured five minutes.
 */
const worked = Promise.all(people.map((person) => work(person, 5)))
await aMinute('two people work', 5, [10_000, 200, 6000])
// Lets turns that were still under way at the end of the five minutes finish before the rest
// begins.
await clock.finish(worked)
await clock.runAsync('2 min')
await aMinute('at rest, two minutes after work', 3, [3000, 30, 200])

const { link } = ann
await ben.call('session.leave')
await ben.restart()
/**
 * Read after the restart and just before joining, so the difference below holds only the checks
 * that joining again sets off. The limit of 0 says that earlier results must be reused.
 */
let checked = checks()
await ben.call('session.join', { link })
await clock.runAsync('2 min')
await aMinute('at rest, two minutes after a restart', 3, [3000, 30, 200])
report('checked again because of it', checks() - checked, 'plug-ins', { atMost: 0 })

/**
 * This is "Plug-in 4", the first that Ben has as well: 0 to 3 are left out of his list.
 */
const [name] = BENS
const sound = "a friend's new sound"
/**
 * Looks the device up by its plug-in's name in each person's own Live, so it doesn't depend on
 * both using the same id.
 */
const deviceOf = ({ live }: App) =>
  [...live.set.tree.all()].find(({ props }) => props.insertName === name)!
checked = checks()
/**
 * Taken before the window opens, so the time includes opening and closing it. It is simulated
 * time, which the speed of the machine doesn't alter.
 */
const pickedAt = clock.monotonic()
await pickSound(ann, deviceOf(ann).id, sound)
const there = deviceOf(ben)
await clock.until(() => Buffer.from(there.inside!.sound!).includes(sound))
report(`${sound} arrives after`, clock.monotonic() - pickedAt, 'ms', { atMost: 10_000 })
await clock.runAsync('1 min')
// One check on each of the two computers is allowed.
report('checked for it, by both', checks() - checked, 'plug-ins', { atMost: 2 })
await made.close()
