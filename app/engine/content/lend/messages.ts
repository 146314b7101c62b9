// What borrower and lender say to each other in direct frames: the length of a JSON header, the header
// and a payload. A message is checked field by field, and holds nothing but its checked fields.
import { isFileRef, isPlainObject, isValidId, parseJson } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import { AUDIO } from './audio-coding.ts'
import type { AudioCoding } from './audio-coding.ts'
import { FRAME_CODECS } from './picture-coding.ts'
import type { FrameCodec, Rect } from './picture-coding.ts'

export const MAX_HEAD = 16 * 1024
export const MAX_EVENTS = 64
export const MAX_SIDE = 8192
const N_MAX = Number.MAX_SAFE_INTEGER
/** The longest texts of a lender's messages. */
export const LONGEST = { name: 200, why: 500, by: 64, title: 300, text: 2000 }
const MAX_CODECS = 8

const MOUSE_KINDS = ['move', 'down', 'up', 'dbl', 'wheel', 'hwheel'] as const
export const BUTTONS = ['left', 'right', 'middle'] as const
const KEY_KINDS = ['down', 'up', 'char'] as const
export const REFUSED = ['off', 'declined', 'busy', 'limit', 'cant', 'viewer'] as const
export const CLOSED = ['stopped', 'idle', 'gone', 'crashed', 'left'] as const
const NOTE_CODES = ['files', 'program'] as const

export type RefusalCode = (typeof REFUSED)[number]
export type ClosingCode = (typeof CLOSED)[number]
export type NoteCode = (typeof NOTE_CODES)[number]
export type MouseButton = (typeof BUTTONS)[number]
type MouseKind = (typeof MOUSE_KINDS)[number]

export type LendInputEvent =
  | [m: 'm', kind: MouseKind, x: number, y: number, MouseButton, delta: number, mods: number]
  | [k: 'k', kind: (typeof KEY_KINDS)[number], code: number, mods: number]

export type LendNoteEvent =
  | [kind: 'on', pitch: number, velocity: number, channel: number]
  | [kind: 'off', pitch: number, channel: number]
  | [kind: 'cc', channel: number, controller: number, value: number]
  | [kind: 'bend', channel: number, value: number]

/** The borrow that a message is about: the device, and the number that the borrower gave it. */
export interface BorrowId {
  dev: string
  n: number
}

/** The borrower passes on events as the window gave them; the lender checks them. */
export type BorrowerBody<Input = LendInputEvent, Note = LendNoteEvent> =
  | { k: 'ask' }
  | { k: 'open'; codecs: readonly FrameCodec[] }
  | { k: 'close' }
  | { k: 'in'; e: Input[] }
  | { k: 'ack'; seq: number }
  | { k: 'key' }
  | { k: 'size'; w: number; h: number }
  | { k: 'play'; on: boolean }
  | { k: 'notes'; e: Note[] }

export interface FrameBody extends Rect {
  k: 'frame'
  seq: number
  W: number
  H: number
  c: FrameCodec
  /** The first piece of a keyframe. */
  key?: true
}

export type LenderBody =
  | { k: 'opened'; name: string; W: number; H: number }
  | { k: 'refused'; code: RefusalCode; why: string; by?: string }
  | FrameBody
  | { k: 'box'; title: string; text: string }
  | { k: 'note'; code: NoteCode }
  | { k: 'state'; ref: FileRef; id: string; sig: string }
  | { k: 'audio'; pos: number; frames: number; c: AudioCoding }
  | { k: 'closed'; code: ClosingCode; why: string }

export type BorrowerMessage<Input = LendInputEvent, Note = LendNoteEvent> =
  | (BorrowId & BorrowerBody<Input, Note>)
  | { k: 'ping'; t: number }
export type LenderMessage = (BorrowId & LenderBody) | { k: 'pong'; t: number }
export type LendMessage = BorrowerMessage<unknown, unknown> | LenderMessage

type Head = Readonly<Record<string, unknown>>

export function encodeBody(head: object, payload: Uint8Array = new Uint8Array()): Uint8Array {
  const json = Buffer.from(JSON.stringify(head))
  if (json.length > MAX_HEAD) throw new Error("a lend message's header is too big")
  return Buffer.concat([Uint8Array.of(json.length & 0xff, json.length >> 8), json, payload])
}

export function decodeBody(body: Uint8Array): { head: Head; payload: Uint8Array } | null {
  if (body.length < 2) return null
  const bytes = Buffer.from(body.buffer, body.byteOffset, body.length)
  const length = bytes.readUInt16LE(0)
  if (length > MAX_HEAD || 2 + length > body.length) return null
  const head = parseJson(bytes.toString('utf8', 2, 2 + length))
  return isPlainObject(head) ? { head, payload: body.subarray(2 + length) } : null
}

/** The value to keep, undefined to leave the field out, or null to reject the message. */
type Check = (value: unknown) => unknown
type Fields = Record<string, Check>

const when =
  (holds: (value: unknown) => boolean): Check =>
  (value) =>
    holds(value) ? value : null
const within = (value: unknown, least: number, most: number): boolean =>
  typeof value === 'number' && value >= least && value <= most
const number = (least: number, most: number) => when((value) => within(value, least, most))
const integer = (least: number, most: number) =>
  when((value) => Number.isInteger(value) && within(value, least, most))
const text = (most: number) => when((value) => typeof value === 'string' && value.length <= most)
const oneOf = (words: readonly unknown[]) => when((value) => words.includes(value))
const optional =
  (check: Check): Check =>
  (value) =>
    value === undefined ? undefined : check(value)

const COUNT = integer(0, N_MAX)
const SIDE = integer(1, MAX_SIDE)
const PLACE = integer(-MAX_SIDE, MAX_SIDE)
const MODS = integer(0, 7)
const SEVEN_BITS = integer(0, 127)
const CHANNEL = integer(0, 15)

/** By an event's first element, the checks of the others. */
const INPUT_FORMS = new Map<unknown, Check[]>([
  ['m', [oneOf(MOUSE_KINDS), PLACE, PLACE, oneOf(BUTTONS), integer(-12000, 12000), MODS]],
  ['k', [oneOf(KEY_KINDS), integer(1, 65535), MODS]],
])
const NOTE_FORMS = new Map<unknown, Check[]>([
  ['on', [SEVEN_BITS, number(1, 127), CHANNEL]],
  ['off', [SEVEN_BITS, CHANNEL]],
  ['cc', [CHANNEL, SEVEN_BITS, SEVEN_BITS]],
  ['bend', [CHANNEL, integer(-8192, 8191)]],
])

function eventOf(forms: Map<unknown, Check[]>, raw: unknown): unknown[] | null {
  if (!Array.isArray(raw)) return null
  const checks = forms.get(raw[0])
  const fits = checks?.length === raw.length - 1
  return fits && checks.every((check, i) => check(raw[i + 1]) !== null) ? [...raw] : null
}

const inputEvent = (raw: unknown) => eventOf(INPUT_FORMS, raw) as LendInputEvent | null
const noteEvent = (raw: unknown) => eventOf(NOTE_FORMS, raw) as LendNoteEvent | null

/** One bad event rejects the list. */
export function events<Event>(raw: unknown, check: (raw: unknown) => Event | null): Event[] | null {
  if (!Array.isArray(raw) || raw.length > MAX_EVENTS) return null
  const checked = raw.map(check).filter((event) => event !== null)
  return checked.length === raw.length ? checked : null
}

const BORROW: Fields = { dev: when(isValidId), n: COUNT }
const CLOCK: Fields = { t: number(0, N_MAX) }

const BORROWER_FIELDS: Record<BorrowerMessage['k'], Fields> = {
  ask: BORROW,
  open: {
    ...BORROW,
    codecs: (list) =>
      Array.isArray(list) && list.length <= MAX_CODECS
        ? list.filter((codec) => FRAME_CODECS.includes(codec))
        : null,
  },
  close: BORROW,
  in: { ...BORROW, e: (list) => events(list, inputEvent) },
  ack: { ...BORROW, seq: COUNT },
  key: BORROW,
  size: { ...BORROW, w: integer(16, MAX_SIDE), h: integer(16, MAX_SIDE) },
  play: { ...BORROW, on: oneOf([true, false]) },
  notes: { ...BORROW, e: (list) => events(list, noteEvent) },
  ping: CLOCK,
}

const LENDER_FIELDS: Record<LenderMessage['k'], Fields> = {
  opened: { ...BORROW, name: text(LONGEST.name), W: SIDE, H: SIDE },
  refused: {
    ...BORROW,
    code: oneOf(REFUSED),
    why: text(LONGEST.why),
    by: optional(text(LONGEST.by)),
  },
  frame: {
    ...BORROW,
    seq: COUNT,
    W: SIDE,
    H: SIDE,
    x: integer(0, MAX_SIDE),
    y: integer(0, MAX_SIDE),
    w: SIDE,
    h: SIDE,
    c: oneOf(FRAME_CODECS),
    key: optional((key) => (typeof key === 'boolean' ? key || undefined : null)),
  },
  box: { ...BORROW, title: text(LONGEST.title), text: text(LONGEST.text) },
  note: { ...BORROW, code: oneOf(NOTE_CODES) },
  state: {
    ...BORROW,
    ref: (ref) => (isFileRef(ref) ? { sha256: ref.sha256, name: ref.name, size: ref.size } : null),
    id: text(64),
    sig: text(160),
  },
  audio: { ...BORROW, pos: COUNT, frames: integer(1, 8192), c: oneOf(AUDIO) },
  closed: { ...BORROW, code: oneOf(CLOSED), why: text(LONGEST.why) },
  pong: CLOCK,
}

function checked(head: Head, kinds: Record<string, Fields>): object | null {
  const { k } = head
  if (typeof k !== 'string' || !Object.hasOwn(kinds, k)) return null
  const message: Record<string, unknown> = { k }
  for (const [name, check] of Object.entries(kinds[k]!)) {
    const value = check(head[name])
    if (value === null) return null
    if (value !== undefined) message[name] = value
  }
  return message
}

export const parseBorrowerMsg = (head: Head): BorrowerMessage | null =>
  checked(head, BORROWER_FIELDS) as BorrowerMessage | null

export function parseLenderMsg(head: Head): LenderMessage | null {
  const message = checked(head, LENDER_FIELDS) as LenderMessage | null
  if (message?.k !== 'frame') return message
  const { W, H, x, y, w, h } = message
  return x + w <= W && y + h <= H ? message : null
}
