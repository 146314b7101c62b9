// People with other versions and editions of Live, other plug-ins, little room or no native helper come and go
// beside one whose Live has everything. What they leave alone must stay as it is, and what their Live lacks
// must outlast whatever they do.
import { deepEqual } from 'node:assert/strict'
import { SessionStore } from '../../../app/engine/session/index.ts'
import { SERVICES } from '../../../stand-ins/live/index.ts'
import type { Live, LiveOptions } from '../../../stand-ins/live/index.ts'
import { ACTIONS, PLUGINS, picker, unlessRefused } from './actions.ts'
import { band } from './band.ts'
import type { Musician } from './musician.ts'
import { DERIVED, THEMES } from './random-turns.ts'
import { assertSameSets, describeSet, differencesBetween } from './same-sets.ts'

const WHOLE: LiveOptions = { liveVersion: '12.4.1', plugins: PLUGINS }
/** Of those that people load, by their classes. */
const DEVICES = ['Operator', 'Drift', 'Reverb', 'Delay', 'Saturator', 'Looper']
/** Older Lives lack each of them, or what is inside it. */
const NEWER = [
  { device: 'Drum Sampler' },
  { device: 'Auto Filter' },
  {
    device: 'Audio Effect Rack',
    chains: [{ name: 'Wide', devices: [{ className: 'AutoFilter2', name: 'Auto Filter' }] }],
  },
]
const SLOPE: [number, number][] = [
  [2, 0.2],
  [9, 0.7],
]
/** In some songs every track has a long clip, of which people copy some bars over others. */
const SONG_BEATS = 64
const BAR = 4
const AT_THE_END: [number, number] = [SONG_BEATS - 1, 0.4]
const OUTDATED = ['devices', 'capture', 'knobs'] as const

type Chains = NonNullable<NonNullable<ReturnType<Live['set']['get']>['inside']>['chains']>

const pluginsIn = (chains: Chains = []): string[] =>
  chains
    .flatMap(({ devices }) => devices)
    .flatMap(({ className, name, chains: inner }) => [
      ...(className === 'PluginDevice' ? [String(name)] : []),
      ...pluginsIn(inner),
    ])

/** What a guest's Live lacks of Ann's: a track, a device, or a plug-in inside a rack. */
interface Lacked {
  /** Where Ann has it. */
  parent: string
  id: string
  plugin?: string
  isInstrument?: boolean
}

function lackedBy(guest: Musician, ann: Musician): Lacked[] {
  const { tree } = guest.live.set
  const { client, sync } = guest.session
  // Of what is disputed they play their own version: whoever works on that decides for it.
  const disputed = new Set(
    client.holds().flatMap((hold) => client.heldOps(hold)!.map(({ id }) => id)),
  )
  return [...ann.live.set.tree.all()].flatMap(({ id, type, parent, props, inside }): Lacked[] => {
    const docId = ann.session.sync.ids.toDoc(id)
    if ((type !== 'track' && type !== 'device') || disputed.has(docId)) return []
    const theirs = tree.get(sync.ids.toLive(docId))
    if (!theirs)
      return [{ parent: parent ?? 'song', id, isInstrument: props.kind === 'instrument' }]
    // Of a plug-in that is missing on their computer a rack shows the name, and they may delete it.
    const shown = pluginsIn(theirs.inside?.chains)
    return pluginsIn(inside?.chains)
      .filter((plugin) => !shown.includes(plugin))
      .map((plugin) => ({ parent: id, id, plugin }))
  })
}

/** What Ann has on a guest's device, or on all devices of their track, by its place there. */
function heldBy(ann: Musician, guest: Musician, id: string): Map<string, unknown> {
  const { tree } = ann.live.set
  const inAnns = ann.session.sync.ids.toLive(guest.session.sync.ids.toDoc(id))
  const { type, parent } = tree.get(inAnns) ?? {}
  const isDevice = type === 'device'
  const track = `track ${tree.order('tracks').indexOf(isDevice ? parent! : inAnns)}`
  const index = tree.order(`devices:${parent}`).indexOf(inAnns)
  const place = isDevice ? `${track}/device ${index}` : track
  const isHeld = isDevice ? /^[ /]/ : /^(?:\/device| lane) /
  const within = (text: string): string => text.replaceAll(place, '')
  return new Map(
    [...describeSet(ann.live)]
      .filter(([key]) => key.startsWith(place) && isHeld.test(key.slice(place.length)))
      .map(([key, value]) => [within(key), JSON.parse(within(JSON.stringify(value)))]),
  )
}

/** What is drawn on the tracks, and not in their clips. */
const automationOf = ({ live }: Musician): Map<string, unknown> =>
  new Map([...describeSet(live)].filter(([key]) => /^[^/]* lane /.test(key)))

/** `macs`: whose Live comes without the helper lacks all of it, as on a Mac. */
export async function runRandomUnlike(seed: number, macs = false, turns = 24): Promise<void> {
  const copiesBars = seed % 4 === 0
  const session = { watchdog: {} }
  const helpers = macs ? SERVICES : OUTDATED
  const state = macs ? 'unsupported' : 'outdated'
  const noHelper = Object.fromEntries(helpers.map((name) => [name, state]))
  const group = await band(null, {
    seed,
    people: {
      ann: { session, live: { ...WHOLE, fill: { tracks: 4, clips: 6, notes: 8 } } },
      ben: { session, live: { liveVersion: '12.0.5' } },
      cat: { session, live: { liveVersion: '12.2.7' } },
    },
  })
  const { ann, ben, cat, clock, random, settle } = group
  const anyLive = (): LiveOptions => ({
    liveVersion: random.pick(['12.0.5', '12.4.1']),
    plugins: PLUGINS.filter(() => random.chance(0.5)),
    noMax: random.chance(0.3),
    ...(random.chance(0.3) && {
      edition: 'standard',
      devicesOff: DEVICES.filter(() => random.chance(0.5)),
    }),
    ...(random.chance(0.5) && { maxTracks: 4 }),
    services: random.chance(0.3) ? noHelper : {},
  })
  const done: string[] = []
  /** They may have done what only a Live with its helper can share, or one that is no older than Ann's. */
  const mayOwe = new Set<Musician>()
  const work = async (musician: Musician): Promise<void> => {
    const theme = random.chance(0.5) ? 'contents' : random.pick(THEMES)
    const [name, action] = random.pick(Object.entries(ACTIONS[theme]![1]))
    done.push(`${musician.name}: ${name}`)
    const any = picker(musician.live, random, () => false)
    const turn = { musician, hand: musician.live.do, random, any, beat: random.int(32) }
    await clock.finish(unlessRefused(() => action({ ...turn, later: () => {} })))
    // Max data that is cleared soon after Live was started is shared once the patch has surely loaded.
    await settle(30)
  }
  /** Whatever their Live lacks of a track or device, its copy has that, too. */
  const copy = async (guest: Musician): Promise<void> => {
    const { tree } = guest.live.set
    const track = random.pick(tree.order('tracks'))
    const original = random.pick([track, ...tree.order(`devices:${track}`)])
    const isAway = random.chance(0.3)
    done.push(`${guest.name}: copy${isAway ? ' while away' : ''}`)
    // Without a name of its own it may as well be a new one.
    const name = `Solo ${done.length}`
    await clock.finish(unlessRefused(() => guest.do.rename({ id: original, name })))
    await settle()
    if (isAway) await clock.finish(guest.leave())
    let id = ''
    const duplicate = async (): Promise<void> => {
      id = await guest.do.duplicate({ id: original })
    }
    await clock.finish(unlessRefused(duplicate))
    if (isAway) await clock.finish(guest.join())
    await settle(30)
    if (!id) return
    // A device is copied without its automation, so its knobs have values of their own.
    deepEqual(
      differencesBetween(heldBy(ann, guest, original), heldBy(ann, guest, id)).filter(
        (line) => !line.includes(': nothing against '),
      ),
      [],
    )
  }
  /** Over several tracks at once, whose automation stays where it is in the song. */
  const copyBars = async (guest: Musician): Promise<void> => {
    done.push(`${guest.name}: copies bars`)
    const { tree } = guest.live.set
    const tracks = tree.order('tracks').filter((id) => tree.get(id)!.props.frozen !== true)
    const length = BAR * (1 + random.int(3))
    const to = SONG_BEATS - length * (1 + random.int(2))
    const before = automationOf(ann)
    await clock.finish(
      unlessRefused(() => guest.do.copyOver({ tracks, at: to - length, length, to })),
    )
    await settle(30)
    deepEqual(differencesBetween(before, automationOf(ann)), [])
  }
  try {
    for (const track of ann.live.set.tree.order('tracks')) {
      const load = async (): Promise<void> => {
        const device = await ann.do.load({ track, ...random.pick(NEWER) })
        await ann.do.set({ id: device, props: { 'p:3': 0.5 } })
        const points = copiesBars ? [...SLOPE, AT_THE_END] : SLOPE
        await ann.do.draw({ id: track, target: `${device}:2`, points })
      }
      await clock.finish(unlessRefused(load))
      const props = { view: 'arrangement', start: 0, length: SONG_BEATS }
      if (copiesBars)
        await clock.finish(
          unlessRefused(() => ann.do.addClips({ track, props, notes: [{ pitch: 60 }] })),
        )
    }
    await settle()
    while (done.length < turns) {
      const guest = random.pick([ben, cat])
      const mayCopy =
        guest.live.services.devices === 'ready' &&
        !mayOwe.has(guest) &&
        // They copy their own version of what is disputed.
        guest.session.client.holds().length === 0
      if (mayCopy && random.chance(0.3)) {
        await copy(guest)
        continue
      }
      if (copiesBars && random.chance(0.3)) {
        await copyBars(guest)
        continue
      }
      if (random.chance(0.4)) {
        await work(ann)
        continue
      }
      if (random.chance(0.5)) {
        const lacked = lackedBy(guest, ann)
        await work(guest)
        const { services, options } = guest.live
        const isOlder = options.liveVersion !== WHOLE.liveVersion
        if (services.devices !== 'ready' || (isOlder && done.at(-1)!.endsWith(': content')))
          mayOwe.add(guest)
        const { tree } = ann.live.set
        // It has made way for the guest's own, and they read so.
        const isReplaced = ({ parent, isInstrument }: Lacked): boolean =>
          isInstrument === true &&
          tree.children(parent, 'device').some(({ props }) => props.kind === 'instrument')
        const isLost = (one: Lacked): boolean =>
          tree.has(one.parent) &&
          !isReplaced(one) &&
          !(one.plugin
            ? pluginsIn(tree.get(one.id)?.inside?.chains).includes(one.plugin)
            : tree.has(one.id))
        deepEqual(lacked.filter(isLost), [])
        continue
      }
      const isAway = random.chance(0.7)
      await guest.do.save({ path: `${guest.computer.homeDir}/Song.als` })
      if (isAway) await clock.finish(guest.leave())
      if (isAway && random.chance(0.5)) await work(ann)
      const before = describeSet(ann.live)
      const getsHelper = isAway && guest.live.services.devices !== 'ready' && random.chance(0.5)
      const news = getsHelper ? "Live's helper" : 'another Live'
      done.push(`${guest.name}: ${news}${isAway ? ' while away' : ''}`)
      if (!getsHelper) await clock.finish(guest.restartLive(anyLive()))
      else for (const name of helpers) await guest.do.service({ name, state: 'ready' })
      if (isAway) await clock.finish(guest.join())
      await settle()
      if (mayOwe.has(guest)) {
        if (guest.live.services.devices === 'ready') mayOwe.delete(guest)
        continue
      }
      deepEqual(
        differencesBetween(before, describeSet(ann.live)).filter((line) => !DERIVED.test(line)),
        [],
      )
    }
    const dan = await group.add('dan', { session, live: WHOLE })
    await clock.finish(dan.join())
    await settle(30)
    assertSameSets(ann, dan)

    const host = random.pick([ben, cat])
    if (mayOwe.has(host)) return
    done.push(`${host.name} hosts`)
    await clock.runAsync('1 min')
    const song = describeSet(ann.live)
    for (const musician of group.musicians) await clock.finish(musician.leave())
    const { server, room, editorKey: key } = group.relay.createSession()
    const link = { server, room, key }
    const state = SessionStore.forRoom(room, host.computer)
    await clock.finish(host.join({ link, state, mode: 'host', former: group.room.room }))
    await settle()
    const eve = await group.add('eve', { session: { ...session, link }, live: WHOLE })
    await clock.finish(eve.join())
    await settle(30)
    deepEqual(differencesBetween(song, describeSet(eve.live)), [])
  } catch (error) {
    const last = done.slice(-4).join(', ')
    throw new Error(`turn ${done.length} of seed ${seed} went wrong (${last})`, { cause: error })
  } finally {
    await group.close()
  }
}
