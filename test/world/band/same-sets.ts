// Compares Sets by the virtual Lives' own trees, never through the engine's conversion. Ids differ
// between Lives, so every object is named by its place.
import { createHash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { nameInEnglish, twoAtATime } from '../../../stand-ins/live/index.ts'
import type { Live } from '../../../stand-ins/live/index.ts'

type Tree = Live['set']['tree']
type LiveObject = NonNullable<ReturnType<Tree['get']>>
type Inside = NonNullable<LiveObject['inside']>

/** Each peer keeps their own while the switch is off, as it is unless someone flips it. */
const SWITCHED = new Set([
  'track solo',
  'return solo',
  'song loop',
  'song loopStart',
  'song loopLength',
  'song metronome',
])
const SHOWN_DIFFERENCES = 12
const TOLERANCE = 1e-5
const TWO_FLOAT_STEPS = 2 ** -22
/** Of a track that hears this computer's own audio interface: each person's own. */
const INTERFACE_KEYS = new Set(['inCh', 'monitor'])

const digest = (bytes: Uint8Array | undefined): string | undefined =>
  bytes?.length ? createHash('sha256').update(bytes).digest('hex').slice(0, 12) : undefined

const fileDigest = (path: unknown): string | undefined =>
  typeof path === 'string' && existsSync(path) ? digest(readFileSync(path)) : undefined

function contents({
  sound,
  blob,
  loop,
  chains,
}: Pick<Inside, 'sound' | 'blob' | 'loop' | 'chains'>): object {
  return {
    sound: digest(sound),
    blob: digest(blob),
    loop: digest(loop),
    // A chain's name is among its rack's props.
    // A rack inserted by name has no list of chains, and one loaded from an empty preset an empty one.
    chains: (chains?.length ? chains : undefined)?.map(({ devices }) => ({
      devices: devices.map((one) => ({
        is: one.className,
        file: fileDigest(one.path),
        macros: one.macros,
        ...contents(one),
      })),
    })),
  }
}

/** Or a part of one. */
export interface SomeLive {
  rig: Live['rig']
  set: { tree: Pick<Tree, 'all' | 'get' | 'allLanes' | 'order' | 'children'> }
}

/** Every value of the Set by its place, such as "track 2/device 0 p:1". */
export function describeSet(live: Pick<SomeLive, 'set'>): Map<string, unknown> {
  const { tree } = live.set
  const places = new Map<string, string>()
  const withPlaces = (text: string): string =>
    text.replace(/[\w-]{4,}/g, (word) => places.get(word) ?? word)

  const placeIn = (parent: string, { id, type, props, parent: parentId }: LiveObject): string => {
    const list = type === 'device' || type === 'take' ? `${type}s:${parentId}` : `${type}s`
    const ordered = tree.order(list).indexOf(id)
    const { view, scene, take, start, pitch, time, name, target } = props
    const mark = {
      clip: view === 'session' ? [scene] : [take, start],
      note: [pitch, start],
      locator: [time],
      groove: [name],
      envelope: [target],
    }[type as string] ?? [ordered]
    return `${parent}${type} ${withPlaces(
      mark
        .filter((one) => one != null)
        .map((one) => JSON.stringify(typeof one === 'number' ? Number(one.toFixed(5)) : one))
        .join(' ')
        .replaceAll('"', ''),
    )}`
  }
  // A clip's place names its scene or take lane, an envelope's its device.
  const order = [
    'master',
    'scene',
    'return',
    'track',
    'groove',
    'locator',
    'take',
    'device',
    'clip',
    'note',
    'envelope',
  ]
  const objects = [...tree.all()].sort((a, b) => order.indexOf(a.type) - order.indexOf(b.type))
  const taken = new Set<string>()
  for (const object of objects) {
    const { id, type, parent } = object
    let place =
      type === 'song' || type === 'master'
        ? type
        : placeIn(parent === 'song' ? '' : `${places.get(parent!)}/`, object)
    while (taken.has(place)) place += '+'
    taken.add(place)
    places.set(id, place)
  }

  /** A device says by name which track it listens to, and not all Lives call one that nobody has named alike. */
  const sourceOf = (name: unknown): unknown => {
    const [track, other] = objects.filter(
      ({ type, props }) => (type === 'track' || type === 'return') && props.name === name,
    )
    return track && !other ? track.id : name
  }

  const values = new Map<string, unknown>()
  const put = (place: string, key: string, value: unknown): void => {
    if (value != null)
      values.set(`${place} ${withPlaces(key)}`, JSON.parse(withPlaces(JSON.stringify(value))))
  }
  for (const { id, type, parent, props, inside } of objects) {
    const place = places.get(id)!
    put(place, 'exists', true)
    for (const [key, value] of Object.entries(props)) {
      // What a lane moves has the lane's value, unless a hand has overridden it.
      const followsLane =
        Array.isArray(props._automated) && props._automated.includes(key) && !props[`ov:${key}`]
      // An override that ended is none.
      if (key.startsWith('ov:') && !value) continue
      // An unnamed audio track with several clips keeps the name it had last, which no command sets.
      const keepsName = props.kind === 'audio' && !props.nameOwn && type === 'track'
      if (key === 'name' && keepsName && tree.children(id, 'clip').length > 1) continue
      if (props.inType === 'ext' && INTERFACE_KEYS.has(key)) continue
      if (key.startsWith('_') || followsLane || SWITCHED.has(`${type} ${key}`)) continue
      const isLivesName = key === 'name' && props.nameOwn === ''
      if (isLivesName) put(place, key, nameInEnglish(value as string))
      else put(place, key, key.endsWith('routing_type') ? sourceOf(value) : value)
    }
    put(place, 'file', fileDigest(props._path))
    // Live loads no copy into a clip of a frozen track, nor into a device outside a track.
    const holder = tree.get(parent ?? '')
    if (type === 'clip' ? !holder?.props.frozen : type !== 'device' || holder?.type === 'track')
      put(place, 'hidden setting', inside?.hidden)
    put(place, 'own loop', inside?.envelopeLoop)
    for (const [key, value] of Object.entries(contents(inside ?? {})))
      put(place, `inside ${key}`, value)
  }
  for (const { parent, target, points, loop } of tree.allLanes()) {
    // Live's default point alone automates nothing; every Set read from a file has two such lanes.
    if (points.length === 1 && !loop) continue
    put(places.get(parent)!, `lane ${target}`, { points: twoAtATime(points), loop })
  }
  return values
}

/** Live keeps its numbers as 32-bit floats. */
function alike(a: unknown, b: unknown): boolean {
  if (typeof a === 'number' && typeof b === 'number')
    return Math.abs(a - b) <= Math.max(TOLERANCE, Math.abs(a) * TWO_FLOAT_STEPS)
  if (!a || !b || typeof a !== 'object' || typeof b !== 'object') return a === b
  const keys = new Set([...Object.keys(a), ...Object.keys(b)])
  return [...keys].every((key) => alike(Reflect.get(a, key), Reflect.get(b, key)))
}

export const differences = (one: Live, other: Live): string[] =>
  differencesBetween(describeSet(one), describeSet(other))

export function differencesBetween(a: Map<string, unknown>, b: Map<string, unknown>): string[] {
  const shown = (value: unknown): string => JSON.stringify(value)?.slice(0, 200) ?? 'nothing'
  const differing = [...new Set([...a.keys(), ...b.keys()])].filter(
    (key) => !alike(a.get(key), b.get(key)),
  )
  // An object that one Set lacks is one difference, not one for each value and note in it.
  const lacking = differing.flatMap((key) => /^(.*) exists$/.exec(key)?.[1] ?? [])
  const isPartOfLacking = (key: string): boolean =>
    lacking.some(
      (place) =>
        key.startsWith(`${place}/`) || (key.startsWith(`${place} `) && key !== `${place} exists`),
    )
  return differing
    .filter((key) => !isPartOfLacking(key))
    .map((key) => `${key}: ${shown(a.get(key))} against ${shown(b.get(key))}`)
}

export function assertSameSets(
  first: { name: string; live: Live },
  ...others: { name: string; live: Live }[]
): void {
  for (const other of others) assertNoDifferences(first, other, differences(first.live, other.live))
}

export function assertNoDifferences(
  first: { name: string },
  other: { name: string },
  found: string[],
): void {
  if (found.length === 0) return
  const lines = found.slice(0, SHOWN_DIFFERENCES).join('\n  ')
  throw new Error(
    `${first.name}'s Set and ${other.name}'s differ in ${found.length} values:\n  ${lines}`,
  )
}
