// Messages that Live pushes, turned into events.
import { clamp, isPlainObject, textOf, textsOf } from '@vantoro/core'
import type { Emitter } from '@vantoro/core'
import { parseEdition } from '../edition.ts'
import type { LiveEdition } from '../edition.ts'
import { parseInput } from './live-input.ts'
import type { LiveInput } from './live-input.ts'
import type { LiveChanges, RecordReader } from './live-records.ts'
import type { Message } from './message.ts'
import type { ModalState } from './modal.ts'
import { parseHist } from './undo-history.ts'
import type { UndoHist } from './undo-history.ts'
import { readSet } from './welcome.ts'
import type { LiveSet, Welcome } from './welcome.ts'

const MOST_KEY_PRESSES = 20

export interface LaneUpdate {
  owners?: string[]
  clips?: string[]
  items: Record<string, unknown>[]
}
export interface AutomationUpdate {
  event: string
  state?: string
}
export interface ShadowUpdate {
  /** "room": Live gave the track's room to one of the session. "removed": the person deleted it. */
  event: string
  id: string
}
export interface PlayerUpdate {
  event: string
  id: string
  link: number
  kind: 'instrument' | 'effect' | 'tap' | 'dry'
  after: string | null
  undone: boolean
}
export interface UndoKey {
  which: 'undo' | 'redo'
  count: number
}

export interface BridgeEvents {
  status: [state: 'connecting'] | [state: 'waiting', why: string]
  connected: [welcome: Welcome]
  disconnected: [reason: string]
  modal: [modal: ModalState]
  input: [input: LiveInput]
  hist: [hist: UndoHist]
  changes: [changes: LiveChanges]
  edition: [edition: LiveEdition]
  set: [set: LiveSet]
  lanes: [lanes: LaneUpdate]
  automation: [news: AutomationUpdate]
  shadow: [news: ShadowUpdate]
  player: [news: PlayerUpdate]
  undoKey: [key: UndoKey]
}

interface Receiver {
  events: Emitter<BridgeEvents>
  records: RecordReader
  /** Kept current by what is pushed. */
  welcome: Welcome | null
}

type Handler = (message: Message, receiver: Receiver, seq: number) => void

const PLAYER_KINDS = ['effect', 'tap', 'dry'] as const

/** These count whether or not they carry a request's id. */
const ALWAYS = new Map<unknown, Handler>([
  [
    'changes',
    (message, { events, records }, seq) => {
      const hist = parseHist(message.hist)
      const changes = records.changes(message, seq)
      if (hist) events.emit('hist', hist)
      events.emit('changes', hist ? { ...changes, hist: true } : changes)
    },
  ],
  [
    'edition',
    (message, { events, welcome }) => {
      const edition = parseEdition(message.edition)
      if (!edition) return
      if (welcome) welcome.edition = edition
      events.emit('edition', edition)
    },
  ],
  [
    'set',
    (message, { events, welcome }) => {
      const set = readSet(message.set)
      if (welcome) welcome.set = set
      events.emit('set', set)
    },
  ],
  [
    'lanes',
    ({ owners, clips, items }, { events }) =>
      events.emit('lanes', {
        ...(Array.isArray(owners) && { owners: textsOf(owners) }),
        ...(Array.isArray(clips) && { clips: textsOf(clips) }),
        items: Array.isArray(items) ? items.filter(isPlainObject) : [],
      }),
  ],
])

/** With a request's id these are its answer. */
const UNASKED = new Map<unknown, Handler>([
  [
    'input',
    (message, { events, welcome }) => {
      const input = parseInput(message.input)
      if (!input) return
      if (welcome) welcome.input = input
      events.emit('input', input)
    },
  ],
  [
    'hist',
    (message, { events }) => {
      const hist = parseHist(message)
      if (hist) events.emit('hist', { ...hist, alone: true })
    },
  ],
  [
    'automation',
    ({ event, state }, { events }) =>
      events.emit('automation', {
        event: textOf(event),
        ...(typeof state === 'string' && { state }),
      }),
  ],
  [
    'shadow',
    ({ event, id }, { events }) => {
      if (typeof id === 'string') events.emit('shadow', { event: textOf(event), id })
    },
  ],
  [
    'player',
    ({ event, id, link, kind, after, undone }, { events }) => {
      if (typeof id !== 'string') return
      events.emit('player', {
        event: textOf(event),
        id,
        link: Number.isFinite(link) ? (link as number) : 0,
        kind: PLAYER_KINDS.find((known) => known === kind) ?? 'instrument',
        after: typeof after === 'string' ? after : null,
        undone: undone === true,
      })
    },
  ],
  [
    'undo',
    ({ op, which, count }, { events }) => {
      if (op !== 'key' || (which !== 'undo' && which !== 'redo')) return
      const presses = typeof count === 'number' ? Math.trunc(count) : 1
      events.emit('undoKey', { which, count: clamp(presses, 1, MOST_KEY_PRESSES) })
    },
  ],
])

/** Emits the message's event; false when it is no pushed message. */
export function emitPushEvent(message: Message, receiver: Receiver, seq: number): boolean {
  const handler =
    ALWAYS.get(message.t) ?? (message.rid === undefined ? UNASKED.get(message.t) : undefined)
  handler?.(message, receiver, seq)
  return handler !== undefined
}
