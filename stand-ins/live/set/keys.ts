// What Live keeps of each object: every property with its range, what a new object starts with, and
// which part of the Remote Script reads it.
import {
  NOTE_TOOLS,
  NOTE_TOOL_PREFIX,
  STACKS_CHORDS_KEY,
  isPlainObject,
  type Json,
  type ValueSpec,
} from '@vantoro/core'
import { isLateKey } from '../devices/read-markers.ts'
import type { LiveObject, ObjectType, Props } from './objects.ts'

export const BEATS_MAX = 1_576_800

/** The parts that read an object a while after it came; what isn't named is reported at once. */
export type Family = 'settings' | 'fades' | 'texts'

export interface KeySpec {
  /** The value as Live holds it; undefined for one that Live doesn't take. */
  keep(value: unknown, longest: number): Json | undefined
  start?: Json
  family?: Family
}

type Keys = Record<string, KeySpec>

const clamp = (value: number, min: number, max: number): number =>
  value < min ? min : value > max ? max : value

const isNumber = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value)

/** Knobs, faders and amounts are 32-bit floats. */
const number = (min: number, max: number, start?: number): KeySpec => ({
  keep: (value) => (isNumber(value) ? Math.fround(clamp(value, min, max)) : undefined),
  ...(start !== undefined && { start: Math.fround(start) }),
})

const whole = (min: number, max: number, start?: number): KeySpec => ({
  keep: (value) => (isNumber(value) ? clamp(Math.round(value), min, max) : undefined),
  ...(start !== undefined && { start }),
})

/** Times stay doubles; a Set ends somewhere. */
const beats = (min: number, start?: number): KeySpec => ({
  keep: (value, longest) =>
    isNumber(value) ? clamp(value, Math.max(min, -longest), longest) : undefined,
  ...(start !== undefined && { start }),
})

const flag = (start?: boolean): KeySpec => ({
  keep: (value) => (typeof value === 'boolean' ? value : undefined),
  ...(start !== undefined && { start }),
})

const text = (longest: number, start?: string): KeySpec => ({
  keep: (value) => (typeof value === 'string' ? value.slice(0, longest) : undefined),
  ...(start !== undefined && { start }),
})

const one = (values: readonly Json[], start?: Json): KeySpec => ({
  keep: (value) => (values.includes(value as Json) ? (value as Json) : undefined),
  ...(start !== undefined && { start }),
})

const like = (fits: (value: unknown) => boolean, start?: Json): KeySpec => ({
  keep: (value) => (fits(value) ? (value as Json) : undefined),
  ...(start !== undefined && { start }),
})

const orNull = (spec: KeySpec, start: Json = null): KeySpec => ({
  ...spec,
  keep: (value, longest) => (value === null ? null : spec.keep(value, longest)),
  start,
})

const late = (family: Family, keys: Keys): Keys =>
  Object.fromEntries(Object.entries(keys).map(([key, spec]) => [key, { ...spec, family }]))

const rows =
  (width: number, least = 0) =>
  (value: unknown): boolean =>
    Array.isArray(value) &&
    value.length >= least &&
    value.every((row) => Array.isArray(row) && row.length === width && row.every(isNumber))

const points = (value: unknown): boolean =>
  Array.isArray(value) &&
  value.every((p) => Array.isArray(p) && (p.length === 2 || p.length === 6) && p.every(isNumber))

const rising = (value: unknown): boolean =>
  rows(2, 2)(value) &&
  (value as number[][]).every(
    ([beat, second], i, all) => i === 0 || (beat! > all[i - 1]![0]! && second! > all[i - 1]![1]!),
  )

const color = orNull(whole(0, 0xffffff))
const DENOMINATORS = [1, 2, 4, 8, 16]
const info = late('texts', { info: orNull(text(4096)) })

const FOLLOW_ACTION = late('settings', {
  'fa.on': flag(false),
  'fa.time': number(0.25, BEATS_MAX, 4),
  'fa.linked': flag(true),
  'fa.loops': whole(1, 999_999, 1),
  'fa.a': whole(0, 9, 4),
  'fa.b': whole(0, 9, 0),
  'fa.chance': whole(0, 100, 100),
  'fa.jumpA': whole(-1, 8_388_608, 1),
  'fa.jumpB': whole(-1, 8_388_608, 1),
})

const DELAY = late('settings', {
  delay: number(-1_000_000, 1_000_000, 0),
  delaySamples: flag(false),
})
const PAN: Keys = {
  pan: number(-1, 1, 0),
  panL: number(-1, 1, -1),
  panR: number(-1, 1, 1),
  panMode: whole(0, 1, 0),
}

const ROUTE = /^(?:t:[A-Za-z0-9_-]{4,64}|group|main|resampling|none(?::[1-9][0-9]?)?|ext)$/
const route = (start?: string): KeySpec =>
  like((value) => typeof value === 'string' && ROUTE.test(value), start)

const MIXER: Keys = {
  name: text(256, ''),
  nameOwn: text(256, ''),
  color,
  mute: flag(false),
  solo: flag(false),
  volume: number(0, 1, 0.85),
  ...PAN,
  ...DELAY,
  ...info,
  xfade: whole(0, 2, 1),
  inType: route('ext'),
  inCh: text(128, ''),
  outType: route('main'),
  outCh: text(128, ''),
}

const noteTool = (spec: ValueSpec): KeySpec => {
  if (spec.kind !== 'int' && spec.kind !== 'number') return flag(false)
  const { min, max } = spec
  return (spec.kind === 'int' ? whole : number)(min, max, clamp(0, min, max))
}

/** The last settings of each note tool, which belong to the Set. */
const NOTE_TOOL_KEYS: Keys = {
  ...Object.fromEntries(
    Object.entries(NOTE_TOOLS).map(([name, spec]) => [NOTE_TOOL_PREFIX + name, noteTool(spec)]),
  ),
  [STACKS_CHORDS_KEY]: like(Array.isArray, []),
}

const NOTE_SPECS: Keys = {
  pitch: whole(0, 127),
  start: beats(-BEATS_MAX),
  duration: {
    keep: (value, longest) => (isNumber(value) ? clamp(value, 0.000001, longest) : undefined),
  },
  velocity: number(0, 127, 100),
  mute: flag(false),
  probability: number(0, 1, 1),
  velDev: number(-127, 127, 0),
  relVel: number(0, 127, 64),
  ...late('settings', { expr: orNull(like((value) => isPlainObject(value))) }),
}

const SPECS: Record<ObjectType, Keys> = {
  song: {
    tempo: number(20, 999, 120),
    sigNum: whole(1, 99, 4),
    sigDen: one(DENOMINATORS, 4),
    swing: number(0, 1, 0),
    groove: number(0, 1.3125, 1),
    loop: flag(false),
    loopStart: beats(0, 0),
    loopLength: beats(0, 16),
    rootNote: whole(0, 11, 0),
    scaleName: text(64, 'Major'),
    scaleMode: flag(false),
    metronome: flag(false),
    launchQuantization: whole(0, 13, 4),
    ...late('settings', {
      quantizeTo: whole(0, 8, 5),
      quantizeTriplets: flag(false),
      quantizeAmount: number(0, 100, 100),
      quantizeStarts: flag(true),
      quantizeEnds: flag(false),
      crossfadeCurve: whole(0, 6, 2),
      latencyCompensation: whole(0, 2, 2),
      resetMidi: flag(true),
      defaultGroove: orNull(text(200)),
      defaultGrooveId: orNull(text(64)),
      tuning: orNull(like((value) => isPlainObject(value))),
      ...NOTE_TOOL_KEYS,
    }),
    ...info,
  },
  master: {
    volume: number(0, 1, 0.85),
    ...PAN,
    crossfader: number(-1, 1, 0),
    color,
    ...DELAY,
    ...info,
  },
  track: {
    kind: one(['midi', 'audio', 'group']),
    ...MIXER,
    group: orNull(text(64)),
    monitor: whole(0, 2, 1),
    noStop: like(
      (value) => Array.isArray(value) && value.every((id) => typeof id === 'string'),
      [],
    ),
    ...late('settings', { frozen: flag(false), tuned: flag(true), link: orNull(text(64)) }),
  },
  return: { ...MIXER, inType: route('none'), ...late('settings', { pre: flag(false) }) },
  scene: {
    name: text(256, ''),
    color,
    tempo: orNull(number(20, 999)),
    sigNum: orNull(whole(1, 99)),
    sigDen: orNull(one(DENOMINATORS)),
    ...FOLLOW_ACTION,
    ...info,
  },
  locator: { time: beats(0, 0), name: text(256, ''), ...info },
  take: { name: text(256, ''), ...info },
  groove: {
    name: text(200, 'Groove'),
    base: whole(0, 5, 2),
    quantization: number(0, 100, 0),
    timing: number(0, 100, 100),
    random: number(0, 100, 0),
    velocity: number(-100, 100, 0),
    ...info,
  },
  clip: {
    view: one(['session', 'arrangement']),
    kind: one(['midi', 'audio']),
    scene: orNull(text(64)),
    start: orNull(beats(0)),
    take: orNull(text(64)),
    length: beats(0, 4),
    name: text(256, ''),
    color,
    muted: flag(false),
    looping: flag(true),
    loopStart: beats(-BEATS_MAX, 0),
    loopEnd: beats(-BEATS_MAX, 4),
    startMarker: beats(-BEATS_MAX, 0),
    endMarker: beats(-BEATS_MAX, 4),
    sigNum: whole(1, 99, 4),
    sigDen: one(DENOMINATORS, 4),
    launchMode: whole(0, 3, 0),
    launchQuantization: whole(0, 14, 0),
    legato: flag(false),
    velocityAmount: number(0, 1, 0),
    groove: orNull(text(200)),
    grooveId: orNull(text(64)),
    ...FOLLOW_ACTION,
    ...info,
    ...late('settings', {
      'scale.on': flag(false),
      'scale.root': whole(0, 11, 0),
      'scale.name': whole(0, 34, 0),
    }),
  },
  note: NOTE_SPECS,
  envelope: { target: text(256), points: like(points, []) },
  device: {
    className: text(128),
    kind: one(['instrument', 'audio_effect', 'midi_effect', 'unknown']),
    name: text(256, ''),
    insertName: orNull(text(128)),
    params: like(Array.isArray, []),
    ...info,
  },
}

/** What only audio clips have, and only MIDI clips. */
const AUDIO_CLIP: Keys = {
  gain: number(0, 1, 0.4),
  pitchCoarse: whole(-48, 48, 0),
  pitchFine: number(-500, 500, 0),
  warping: flag(true),
  warpMode: whole(0, 6, 0),
  ram: flag(false),
  warps: like(rising),
  ...late('fades', { fades: orNull(like((value) => isPlainObject(value))) }),
  ...late('settings', {
    onsets: orNull(like(rows(3))),
    'ws:tones': number(12, 100, 30),
    'ws:texture': number(2, 263, 65),
    'ws:flux': number(0, 100, 25),
    'ws:formants': number(0, 100, 100),
    'ws:cpenv': whole(8, 256, 128),
    'ws:benv': number(0, 100, 100),
    'ws:preserve': whole(0, 6, 6),
    'ws:loop': whole(0, 2, 1),
    'ws:hiq': flag(true),
    'ws:fade': flag(true),
    'ws:leader': flag(false),
  }),
}

const MIDI_CLIP: Keys = late('settings', {
  bank: whole(-1, 128, -1),
  subBank: whole(-1, 127, -1),
  program: whole(-1, 127, -1),
})

const ID = '[A-Za-z0-9_-]{4,64}'
const send = number(0, 1, 0)
const sendOn = { ...flag(true), family: 'settings' as const }
const override = flag(false)
const MIXER_OVERRIDE = `volume|pan|panL|panR|mute|send:${ID}`

/** Keys that name something after their prefix. */
const FAMILIES: Partial<Record<ObjectType, readonly (readonly [RegExp, KeySpec])[]>> = {
  song: [[/^ov:tempo$/, override]],
  master: [[/^ov:(?:volume|pan|panL|panR|crossfader)$/, override]],
  track: [
    [new RegExp(`^send:${ID}$`), send],
    [new RegExp(`^sendOn:${ID}$`), sendOn],
    [new RegExp(`^ov:(?:${MIXER_OVERRIDE})$`), override],
  ],
  return: [
    [new RegExp(`^send:${ID}$`), send],
    [new RegExp(`^sendOn:${ID}$`), sendOn],
    [new RegExp(`^ov:(?:${MIXER_OVERRIDE})$`), override],
  ],
  device: [
    [/^ov:(?:p:\d{1,5}|c:.+:(?:mute|volume|pan|send\d{1,2}))$/, override],
    [
      /^(?:x|c|n|vp|mx|nm):.{1,400}$/,
      {
        keep: (value) =>
          typeof value === 'number' ? (Number.isFinite(value) ? value : undefined) : scalar(value),
        family: 'settings',
      },
    ],
  ],
}

const scalar = (value: unknown): Json | undefined =>
  typeof value === 'string' || typeof value === 'boolean' || value === null ? value : undefined

const spec = (keys: Keys | undefined, key: string): KeySpec | undefined =>
  keys && Object.hasOwn(keys, key) ? keys[key] : undefined

/** A clip lies in a slot or at a time, never both. */
const ELSEWHERE: Record<string, string> = { scene: 'arrangement', start: 'session' }

export function keySpec(type: ObjectType, key: string, props: Props = {}): KeySpec | undefined {
  if (type === 'clip' && props.view !== undefined && props.view === ELSEWHERE[key]) return undefined
  const fixed = spec(SPECS[type], key)
  if (fixed) return fixed
  if (type === 'clip') return spec(props.kind === 'audio' ? AUDIO_CLIP : MIDI_CLIP, key)
  if (type === 'device' && key.startsWith('p:')) return parameterSpec(props, key)
  // A rack knows the knobs and chains inside it by its present layout only.
  const known = key.startsWith('n:') ? key : key.replace(/^(c:.*:).*/, '$1name')
  if (type === 'device' && /^[cn]:/.test(key) && (props[known] ?? null) === null) return undefined
  return FAMILIES[type]?.find(([pattern]) => pattern.test(key))?.[1]
}

/** A device's parameter has the range that the device lists it with. */
function parameterSpec(props: Props, key: string): KeySpec | undefined {
  const index = Number(key.slice(2))
  const list = props.params as { min: number; max: number; q?: boolean }[] | undefined
  const info = Number.isInteger(index) ? list?.[index] : undefined
  if (!info) return undefined
  return info.q ? whole(info.min, info.max) : number(info.min, info.max)
}

/** What a new object of this kind holds before anybody touches it. */
export function startProps(type: ObjectType, given: Props = {}): Props {
  const props: Props = {}
  const take = (keys: Keys): void => {
    for (const key in keys)
      if (keys[key]!.start !== undefined) props[key] = structured(keys[key]!.start!)
  }
  take(SPECS[type])
  if (type === 'clip') {
    take(given.kind === 'audio' ? AUDIO_CLIP : MIDI_CLIP)
    delete props[given.view === 'session' ? 'start' : 'scene']
    if (given.view === 'session' || given.take === undefined) delete props.take
  }
  return props
}

const structured = (value: Json): Json =>
  typeof value === 'object' ? structuredClone(value) : value

export const familyOf = (object: LiveObject, key: string): Family | undefined =>
  object.type === 'device' && isLateKey(key)
    ? 'settings'
    : keySpec(object.type, key, object.props)?.family
