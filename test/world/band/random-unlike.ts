// People with other versions and editions of Live, other plug-ins, little room or no native helper come and go
// beside one whose Live has everything. What they leave alone must stay as it is, and what their Live lacks
// must outlast whatever they do.
import { deepEqual } from 'node:assert/strict'
import { SessionStore } from '../../../app/engine/session/index.ts'
import type { Live, LiveOptions } from '../../../stand-ins/live/index.ts'
import { ACTIONS, PLUGINS, picker, unlessRefused } from './actions.ts'
import { band } from './band.ts'
import type { Musician } from './musician.ts'
import { DERIVED, THEMES } from './random-turns.ts'
import { assertSameSets, describeSet, differencesBetween } from './same-sets.ts'

const WHOLE: LiveOptions = { liveVersion: '12.4.1', plugins: PLUGINS }
/** Of those that people load, by their classes. */
const DEVICES = ['Operator', 'Drift', 'Reverb', 'Delay', 'Saturator', 'Looper']
const HELPERS = ['devices', 'capture', 'knobs'] as const
const NO_HELPER = Object.fromEntries(HELPERS.map((name) => [name, 'outdated' as const]))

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
}

function lackedBy(guest: Musician, ann: Musician): Lacked[] {
  const { tree } = guest.live.set
  const { client, sync } = guest.session
  // Of what is disputed they play their own version: whoever works on that decides for it.
  const disputed = new Set(
    client.holds().flatMap((hold) => client.heldOps(hold)!.map(({ id }) => id)),
  )
  return [...ann.live.set.tree.all()].flatMap(({ id, type, parent, inside }): Lacked[] => {
    const docId = ann.session.sync.ids.toDoc(id)
    if ((type !== 'track' && type !== 'device') || disputed.has(docId)) return []
    const theirs = tree.get(sync.ids.toLive(docId))
    if (!theirs) return [{ parent: parent ?? 'song', id }]
    // Of a plug-in that is missing on their computer a rack shows the name, and they may delete it.
    const shown = pluginsIn(theirs.inside?.chains)
    return pluginsIn(inside?.chains)
      .filter((plugin) => !shown.includes(plugin))
      .map((plugin) => ({ parent: id, id, plugin }))
  })
}

export async function runRandomUnlike(seed: number, turns = 24): Promise<void> {
  const session = { watchdog: {} }
  const group = await band(null, {
    seed,
    people: {
      ann: { session, live: { ...WHOLE, fill: { tracks: 4, clips: 6, notes: 8 } } },
      ben: { session },
      cat: { session },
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
    services: random.chance(0.3) ? NO_HELPER : {},
  })
  const done: string[] = []
  /** They may have done what only a Live with its helper can share. */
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
  try {
    while (done.length < turns) {
      const guest = random.pick([ben, cat])
      if (random.chance(0.4)) {
        await work(ann)
        continue
      }
      if (random.chance(0.5)) {
        const lacked = lackedBy(guest, ann)
        await work(guest)
        if (guest.live.services.devices !== 'ready') mayOwe.add(guest)
        const { tree } = ann.live.set
        const isLost = ({ parent, id, plugin }: Lacked): boolean =>
          tree.has(parent) &&
          !(plugin ? pluginsIn(tree.get(id)?.inside?.chains).includes(plugin) : tree.has(id))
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
      else for (const name of HELPERS) await guest.do.service({ name, state: 'ready' })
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
