// Where a person is in the Set, as their engine publishes it. The relay checks the record once and
// passes the checked copy on.
import { isPlainObject, isValidId } from '../base/index.ts'
import { LIMITS } from '../schema/index.ts'
import { cleanText } from './peer-records.ts'
import { parseContent, parseLend, parseResync, parseWatch } from './presence-fields.ts'
import { isBeat, isCount, isIdList, isOneOf, isStamp } from './value-checks.ts'
import type {
  BeatRange,
  Focus,
  JumpEvent,
  LaunchEvent,
  LaunchWhat,
  Playhead,
  RenderWords,
  SyncSwitch,
  SyncSwitchName,
  TransportEvent,
} from './types.ts'

/**
 * `parseSwitches` walks this list, so a switch under another name is skipped without an error, and
 * the first bad one in this order is the one reported.
 */
export const SYNC_SWITCHES: readonly SyncSwitchName[] = [
  'solo',
  'transport',
  'play',
  'record',
  'launch',
  'metronome',
]
const LAUNCH_WHATS: readonly LaunchWhat[] = ['clip', 'scene', 'stop', 'stopAll']
export const MAX_SWITCH_FLIPS = 1_000_000_000
export const MAX_RANGE_TRACKS = 64
export const MAX_LAUNCHES = 16
export const MAX_RENDER_DEVICES = 256

const RENDER_LISTS = ['need', 'can', 'live', 'soon'] as const

/** A value that fails its check, and where inside its field. */
class Fault {
  /**
   * Starts with a dot when it is filled, because it is put straight after the field's name:
   * 'focus.drag' and '.trackIds' become 'focus.drag.trackIds invalid'.
   */
  readonly at: string
  constructor(at = '') {
    this.at = at
  }
}
/**
 * One shared instance serves each fault that has no inner place to name.
 */
const INVALID = new Fault()

/** The checked value, or undefined when a good value is empty. */
type FieldCheck<T> = (value: unknown) => T | undefined | Fault

/**
 * Null counts as "nothing selected" and leaves the field out. The flags below have no such rule,
 * so `recording: null` is refused.
 */
const id: FieldCheck<string> = (value) =>
  value === null ? undefined : isValidId(value) ? value : INVALID
const flag: FieldCheck<boolean> = (value) => (typeof value === 'boolean' ? value : INVALID)

/** Every field of the record, in the order it is checked. */
const FIELDS: { [Name in keyof Focus]-?: FieldCheck<Focus[Name]> } = {
  trackId: id,
  sceneId: id,
  clipId: id,
  deviceId: id,
  playing: flag,
  recording: flag,
  // The parsers that return null for a bad value are adapted here, since `parseFocus` recognizes a
  // failure by the `Fault` class alone.
  playhead: (value) => parsePlayhead(value) ?? INVALID,
  view: (value) => (value === 'arrangement' || value === 'session' ? value : INVALID),
  cursor: (value) => (isBeat(value) ? value : INVALID),
  range: parseRange,
  drag: parseRange,
  sync: parseSwitches,
  jump: (value) => parseJump(value) ?? INVALID,
  go: (value) => parseTransport(value) ?? INVALID,
  rec: (value) => parseTransport(value) ?? INVALID,
  launch: parseLaunches,
  render: parseRender,
  watch: (value) => parseWatch(value) ?? INVALID,
  resync: (value) => unlessEmpty(parseResync(value)),
  content: (value) => {
    const content = parseContent(value)
    // For a refused value `content` is null, so the comparison with 0 is false and the right side
    // yields `INVALID`. An empty list is left out of the record instead.
    return content?.s.length === 0 ? undefined : (content ?? INVALID)
  },
  lend: (value) => unlessEmpty(parseLend(value)),
}

/** The checked record, null when the peer has no presence, or what is wrong. */
export function parseFocus(value: unknown): Focus | null | string {
  if (value === undefined || value === null) return null
  if (!isPlainObject(value)) return 'focus must be an object'
  const focus: Record<string, unknown> = {}
  // The loop goes over the known fields, not over the input, so unknown ones are dropped. With
  // several bad fields, the first in the order of `FIELDS` is named.
  for (const [name, check] of Object.entries(FIELDS)) {
    // An explicit undefined is treated like a missing key and never reaches a check.
    if (value[name] === undefined) continue
    const checked = check(value[name])
    if (checked instanceof Fault) return `focus.${name}${checked.at} invalid`
    // Undefined from a check means valid but empty, so no key is written.
    if (checked !== undefined) focus[name] = checked
  }
  return focus as Focus
}

function parseSwitch(value: unknown): SyncSwitch | null {
  if (!isPlainObject(value)) return null
  const { on, n, by } = value
  if (typeof on !== 'boolean' || !isCount(n, MAX_SWITCH_FLIPS)) return null
  if (by === undefined) return { on, n }
  // The length is measured before the text is cleaned, and a longer name refuses the switch rather
  // than being cut.
  if (typeof by !== 'string' || by.length > LIMITS.maxPeerName) return null
  const name = cleanText(by)
  // A name of which nothing is left after cleaning is dropped, and the switch stays valid.
  return name === '' ? { on, n } : { on, n, by: name }
}

function parseSwitches(value: unknown): NonNullable<Focus['sync']> | Fault {
  if (!isPlainObject(value)) return INVALID
  const switches: NonNullable<Focus['sync']> = {}
  for (const name of SYNC_SWITCHES) {
    if (value[name] === undefined) continue
    const parsed = parseSwitch(value[name])
    // The fault carries the switch's name, which gives messages such as 'focus.sync.play invalid'.
    if (parsed === null) return new Fault(`.${name}`)
    switches[name] = parsed
  }
  return switches
}

/**
 * Position and tempo are required and refuse the playhead when they are bad. `t` and `loop` are
 * extras: a bad one is left out and the rest is kept.
 */
function parsePlayhead(value: unknown): Playhead | null {
  if (!isPlainObject(value)) return null
  const { at, bpm, t, loop } = value
  // Asking whether the tempo is inside the range, then negating, also refuses NaN; testing for
  // below 1 or above 999 would let it through.
  if (!isBeat(at) || typeof bpm !== 'number' || !(bpm >= 1 && bpm <= 999)) return null
  const playhead: Playhead = { at, bpm }
  if (isCount(t) && t > 0) playhead.t = t
  // The loop must end after it starts: [0, 8] is kept, [4, 4] is dropped.
  if (Array.isArray(loop) && loop.length === 2 && loop.every(isBeat) && loop[1]! > loop[0]!) {
    playhead.loop = [loop[0]!, loop[1]!]
  }
  return playhead
}

/**
 * `start` may lie after `end`, so code that reads a range can't assume an order.
 */
function parseRange(value: unknown): BeatRange | Fault {
  if (!isPlainObject(value)) return INVALID
  const { start, end, trackIds } = value
  if (!isBeat(start) || !isBeat(end)) return INVALID
  if (trackIds === undefined) return { start, end }
  if (!isIdList(trackIds, MAX_RANGE_TRACKS)) return new Fault('.trackIds')
  return { start, end, trackIds }
}

/**
 * This is also the first step for transport and launch events. It ignores fields that it doesn't
 * know, which lets those two parsers read theirs afterwards.
 */
function parseJump(value: unknown): JumpEvent | null {
  if (!isPlainObject(value)) return null
  const { at, n, t } = value
  if (!isBeat(at) || !isCount(n) || !isStamp(t)) return null
  return t === undefined ? { at, n } : { at, n, t }
}

function parseTransport(value: unknown): TransportEvent | null {
  const jump = parseJump(value)
  if (!jump) return null
  // The cast holds because `parseJump` returns null for anything but a plain object.
  const { on } = value as Record<string, unknown>
  return typeof on === 'boolean' ? { on, ...jump } : null
}

function parseLaunches(value: unknown): LaunchEvent[] | Fault {
  if (!Array.isArray(value) || value.length > MAX_LAUNCHES) return INVALID
  const launches = value.map(parseLaunch)
  // One bad launch refuses the list. An empty list passes and stays in the record as [].
  return launches.every((launch) => launch !== null) ? launches : INVALID
}

function parseLaunch(value: unknown): LaunchEvent | null {
  const jump = parseJump(value)
  if (!jump) return null
  const { what, id } = value as Record<string, unknown>
  if (!isOneOf(LAUNCH_WHATS, what)) return null
  // 'stopAll' has no target, so an id on it is an error; the three other kinds need a valid one.
  if (what === 'stopAll') return id === undefined ? { what, ...jump } : null
  return isValidId(id) ? { what, id, ...jump } : null
}

function parseRender(value: unknown): RenderWords | undefined | Fault {
  if (!isPlainObject(value)) return INVALID
  const words: RenderWords = {}
  for (const name of RENDER_LISTS) {
    const devices = value[name]
    if (devices === undefined) continue
    if (!isIdList(devices, MAX_RENDER_DEVICES)) return new Fault(`.${name}`)
    // Repeats are removed after the limit was applied, and an empty list gets no key, so that
    // `unlessEmpty` can see whether anything was said.
    if (devices.length > 0) words[name] = [...new Set(devices)]
  }
  return unlessEmpty(words)
}

/**
 * Turns a parser's result into what a field check returns: null is a fault, an object without keys
 * is left out, and anything else passes unchanged.
 */
function unlessEmpty<T extends object>(words: T | null): T | undefined | Fault {
  if (words === null) return INVALID
  return Object.keys(words).length > 0 ? words : undefined
}
