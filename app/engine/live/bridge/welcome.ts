// The record in which the Remote Script describes itself and its Live when a connection opens.
import { ROOM_ID_RE, isPlainObject, textsOf } from '@vantoro/core'
import { parseEdition, parseLimitsBox } from '../edition.ts'
import type { LimitsBox, LiveEdition } from '../edition.ts'
import { plainNative } from './helper-texts.ts'
import { parseInput } from './live-input.ts'
import type { LiveInput } from './live-input.ts'
import type { Message } from './message.ts'
import { parseModal } from './modal.ts'
import type { ModalState } from './modal.ts'

/** A service inside Live: "ready", "starting", "outdated", "lost", "unsupported" or another state. */
export interface LiveService {
  state?: unknown
  [flag: string]: unknown
}

/** The Set that is open in Live. */
export interface LiveSet {
  /** Absent while the Set was never saved. */
  path?: string
  name?: string
  /** The session that the Set is marked with. */
  room?: string
  /** The resume point that the Set names. */
  point?: string
}

/** A Player plug-in in the Set. */
export interface LivePlayer {
  /** The track that it is on. */
  id: string
  kind?: unknown
  link?: unknown
  after?: unknown
}

export interface Welcome {
  proto: number
  script: string
  features: string[]
  caps: Record<string, unknown>
  live: { version?: string; program?: string; edition?: string }
  set: LiveSet
  /** Live's process. */
  pid?: number
  /** Equal in two welcomes only when the same run of the script sent them. */
  instance?: string
  edition?: LiveEdition
  modal?: ModalState
  limitsBox?: LimitsBox
  input?: LiveInput
  /** Devices that the script holds off. */
  holds?: string[]
  native?: LiveService & { detail?: string }
  devices?: LiveService
  automation?: LiveService
  undoKeys?: LiveService
  player?: {
    installed?: unknown
    fx?: unknown
    tap?: unknown
    folder?: string
    players?: LivePlayer[]
  }
  files?: Record<string, unknown>
  /** What newer scripts report besides. */
  [field: string]: unknown
}

const LIVE_TEXTS = ['version', 'program', 'edition']
const SET_TEXTS = ['path', 'name', 'room', 'point']

/** Fields that pass as sent, unless they are of another type than their readers rely on. */
const TYPES: Record<string, (value: unknown) => boolean> = {
  pid: (value) => typeof value === 'number',
  instance: (value) => typeof value === 'string',
  native: isPlainObject,
  devices: isPlainObject,
  automation: isPlainObject,
  undoKeys: isPlainObject,
  player: isPlainObject,
  files: isPlainObject,
}

/** Null for a welcome of a script that this app can't work with. */
export function readWelcome(message: Message): Welcome | null {
  const { proto, script, features, caps, live, set, holds, native, player } = message
  if (typeof proto !== 'number' || typeof script !== 'string') return null
  const read: Record<string, unknown> = {
    features: textsOf(features),
    caps: isPlainObject(caps) ? caps : {},
    live: withTexts(live, LIVE_TEXTS),
    set: readSet(set),
    edition: parseEdition(message.edition),
    modal: parseModal(message.modal),
    limitsBox: parseLimitsBox(message.limitsBox),
    input: parseInput(message.input),
    holds: Array.isArray(holds) ? textsOf(holds) : null,
  }
  if (isPlainObject(native)) read.native = plainNative(native)
  if (isPlainObject(player)) read.player = readPlayer(player)
  const welcome: Record<string, unknown> = { ...message, ...read }
  for (const [field, value] of Object.entries(read)) if (value === null) delete welcome[field]
  for (const [field, isGood] of Object.entries(TYPES)) {
    if (!isGood(welcome[field])) delete welcome[field]
  }
  return welcome as Welcome
}

export function readSet(value: unknown): LiveSet {
  const set: LiveSet = withTexts(value, SET_TEXTS)
  // Anybody may have made the Set, and a folder of this computer is named after its session.
  if (!ROOM_ID_RE.test(set.room ?? '')) delete set.room
  return set
}

/** The record, without those of the named fields that aren't strings. */
function withTexts(value: unknown, names: readonly string[]): Record<string, unknown> {
  if (!isPlainObject(value)) return {}
  const fields = Object.entries(value)
  return Object.fromEntries(
    fields.filter(([name, field]) => typeof field === 'string' || !names.includes(name)),
  )
}

function readPlayer(player: Record<string, unknown>): Record<string, unknown> {
  const read = withTexts(player, ['folder'])
  if (!('players' in read)) return read
  const players = Array.isArray(read.players) ? read.players : []
  const isPlayer = (entry: unknown): boolean => isPlainObject(entry) && typeof entry.id === 'string'
  return { ...read, players: players.filter(isPlayer) }
}
