// Musicians on Macs, where Live's script runs without its native helper: what only the helper reaches is each
// person's own there, and automation travels when a Set is saved.
import { join } from 'node:path'
import { textOf } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import { seededRandom } from '@vantoro/core/testing'
import { PropertyAccess, SERVICES } from '../../../stand-ins/live/index.ts'
import type { Live, LiveOptions } from '../../../stand-ins/live/index.ts'
import type { Band } from './band.ts'
import { describeOnGround } from './common-ground.ts'
import type { Ground } from './common-ground.ts'
import type { SimComputerOptions } from '../simulation/index.ts'
import type { Musician } from './musician.ts'
import { assertNoDifferences, describeSet, differencesBetween } from './same-sets.ts'
import type { SomeLive } from './same-sets.ts'

const NO_SERVICES = Object.fromEntries(SERVICES.map((name) => [name, 'unsupported' as const]))
const WITHOUT_HELPER: LiveOptions = { services: NO_SERVICES, nativeHelper: 'unsupported-os' }
const MOST_ROUNDS = 8
const ANSWERS_MS = 20_000

/** The places of those who have a Mac: in some bands nobody, in some one, in some everybody. */
export function macsIn(seed: number): readonly number[] {
  const random = seededRandom(seed * 8 + 6)
  return random.pick([[], [], [random.int(2)], [0, 1, 2, 3]])
}

export const onMac = <Options extends SimComputerOptions>(own: Options): Options => ({
  ...own,
  platform: 'darwin',
  live: own.live !== false && { ...own.live, ...WITHOUT_HELPER },
})

/** For another Live on the same computer. */
export const helperOf = ({ options: { services, nativeHelper } }: Live): LiveOptions => ({
  ...(services && { services }),
  ...(nativeHelper && { nativeHelper }),
})

export const isOnMac = ({ live }: Musician): boolean => live.services.devices === 'unsupported'

const reach = new PropertyAccess([], NO_SERVICES as Live['services'])
/** Each person arranges them for themselves. */
const LISTS = /^(?:tracks|scenes|returns|takes:.*)$/
/** What people call a track is its `nameOwn`: Live shows that, or a name after its place. */
const OWN_KEYS = new Set(['group', 'groove', 'grooveId', 'track name', 'return name'])

/** A Live as far as one without the helper can be like the others'. */
export function sharedOnMac(musician: Musician): SomeLive {
  const { live, session } = musician
  const { tree } = live.set
  const { ids } = session.sync
  const { doc } = session.client
  const isOwn = (id: unknown): boolean => {
    const object = typeof id === 'string' ? tree.get(id) : null
    if (!object) return false
    const { type, parent, props } = object
    const node = doc.get(ids.toDoc(object.id))
    // Without the helper, a take lane can't be deleted, and a device can't follow onto a group.
    const staysThere =
      isOnMac(musician) &&
      ((type === 'take' && !node) ||
        (type === 'device' && doc.get(node?.parent ?? '')?.props.kind === 'group'))
    const isInFiles =
      type === 'groove' ||
      props.kind === 'group' ||
      (type === 'envelope' && tree.get(parent!)?.props.view === 'arrangement')
    return staysThere || isInFiles || isOwn(parent) || isOwn(props.take)
  }
  /** A track outside its group plays into the main one. */
  const isOwnOutput = (to: string): boolean =>
    to === 'main' || to === 'group' || isOwn(to.replace('t:', ''))
  const objects = new Map(
    [...tree.all()].flatMap(({ inside: _, ...object }) => {
      const { id, type, props } = object
      const shared = Object.entries(props).filter(
        ([key, value]) =>
          reach.has(object, key) &&
          !OWN_KEYS.has(key) &&
          !OWN_KEYS.has(`${type} ${key}`) &&
          !(key === 'outType' && isOwnOutput(textOf(value))),
      )
      return isOwn(id) ? [] : [[id, { ...object, props: Object.fromEntries(shared) }] as const]
    }),
  )
  return {
    rig: live.rig,
    set: {
      tree: {
        all: () => objects.values(),
        get: (id) => objects.get(id),
        allLanes: () =>
          tree.allLanes().filter(({ parent }) => (objects.get(parent)?.type ?? 'clip') !== 'clip'),
        order(list) {
          const own = tree.order(list).filter((id) => objects.has(id))
          return LISTS.test(list) ? own.sort((a, b) => (ids.toDoc(a) < ids.toDoc(b) ? -1 : 1)) : own
        },
        children: (parent, type) => tree.children(parent, type).filter(({ id }) => objects.has(id)),
      },
    },
  }
}

/** Between two Sets, but for what doesn't travel where one of them has a Mac. */
export function differencesOf(one: Musician, other: Musician, ground: Ground = {}): string[] {
  const macs = [one, other].filter(isOnMac).length
  const [a, b] = [one, other].map((each) =>
    describeOnGround(macs > 0 ? sharedOnMac(each) : each.live, ground),
  ) as [Map<string, unknown>, Map<string, unknown>]
  // A Set's file lists the knobs of Live's own devices in another order than the helper.
  const isKnobOfLives = (line: string): boolean => {
    const [, device] = /(\w+ \d+\/device \d+)(?::| p:)(?!0:)\d+: .*\bnothing\b/.exec(line) ?? []
    return device !== undefined && !/Group|Plugin/.test(String(a.get(`${device} className`)))
  }
  return differencesBetween(a, b).filter((line) => macs !== 1 || !isKnobOfLives(line))
}

/** Whose Set is compared with all others: of somebody with the helper, if there is one. */
export const fullestOf = (musicians: readonly Musician[]): Musician =>
  musicians.find((one) => !isOnMac(one)) ?? musicians[0]!

export function assertSameSongs(...musicians: Musician[]): void {
  const fullest = fullestOf(musicians)
  for (const one of musicians) assertNoDifferences(fullest, one, differencesOf(fullest, one))
}

/** As a friend switches a clip's Warp on, Live asks there about its timing, and does nothing else until it is answered. */
export const answerOnMacs = ({ musicians, clock }: Band): Cancel =>
  clock.every(ANSWERS_MS, () => {
    for (const { live } of musicians.filter(isOnMac))
      if (live.dialog.state.line !== undefined) live.dialog.close('ok')
  })

/** A track that somebody has frozen there takes nothing from the others, and automation travels with each save. */
export async function saveOnMacs({ musicians, clock, settle }: Band): Promise<void> {
  const onMacs = musicians.filter(isOnMac)
  if (onMacs.length === 0) return
  const frozen = onMacs.flatMap(({ live: { set }, do: hand }) =>
    set.tree
      .order('tracks')
      .flatMap((id) => (set.get(id).props.frozen === true ? { id, hand } : [])),
  )
  for (const { id, hand } of frozen) await hand.freeze({ id, on: false })
  if (frozen.length > 0) await clock.runAsync('10 min')
  const all = (): string =>
    JSON.stringify(
      musicians.map((one) => [one.session.client.seq, ...describeSet(sharedOnMac(one))]),
    )
  // The first save of a Set only tells where it is.
  for (let before = '', same = 0, rounds = 0; same < 2; rounds++) {
    if (rounds === MOST_ROUNDS) throw new Error('each save changes something')
    for (const { computer, do: hand } of onMacs) {
      await hand.save({ path: join(computer.homeDir, 'Song.als') })
      await settle()
    }
    const now = all()
    same = now === before ? same + 1 : 0
    before = now
  }
}
