// Live's objects and their changes, as the script sends them.
import { isPlainObject, textsOf } from '@vantoro/core'
import type { Json, Logger, Props } from '@vantoro/core'
import { scriptUnread } from './bridge-error.ts'
import type { CommandResult } from './live-commands.ts'
import { orderLists } from './message.ts'
import type { Message, OrderLists } from './message.ts'

/** One object of Live's tree. */
export interface LiveNode {
  id: string
  type: string
  parent: string | null
  props: Props
}

export interface LiveUpsert extends LiveNode {
  /** Live made the object since it last reported its tree. */
  new?: boolean
}

/** The person's place in Live: selection, transport, playhead. Passed on as sent. */
export interface LiveFocus {
  trackId?: string | null
  sceneId?: string | null
  clipId?: string | null
  playing?: boolean
  recording?: boolean
  view?: 'arrangement' | 'session'
  cursor?: number
  // The records below carry Live's ids and local times; `Presence` checks and translates them.
  playhead?: Json
  range?: Json
  drag?: Json
  jump?: Json
  go?: Json
  rec?: Json
  launch?: Json
}

export interface LiveChanges {
  upserts: LiveUpsert[]
  deletes: string[]
  /** By "tracks", "returns", "scenes", "devices:<parent>" or "takes:<track>": the siblings' new order. */
  orders: OrderLists
  focus?: LiveFocus
  /** The message brought Live's undo history as well. */
  hist?: true
  /** The rest of the person's gesture follows. */
  isBegun?: true
  /** The message's place on the stream. */
  seq?: number
}

export interface LiveSnapshot {
  nodes: LiveNode[]
  orders: OrderLists
}

export interface ApplyAnswer {
  results: CommandResult[]
  state: LiveChanges
  /** Live carries out one batch after another: it hadn't begun with this one before. */
  beganAt?: number
}

function isLiveNode(value: unknown): value is LiveUpsert {
  if (!isPlainObject(value) || !isPlainObject(value.props)) return false
  const { id, type, parent } = value
  return (
    typeof id === 'string' &&
    typeof type === 'string' &&
    (parent === null || typeof parent === 'string')
  )
}

const isFocus = (value: unknown): value is LiveFocus => isPlainObject(value)

/** Parses object records, and warns only once about unreadable ones. */
export class RecordReader {
  private readonly log: Logger
  private warned = false

  constructor(log: Logger) {
    this.log = log
  }

  nodes(value: unknown): LiveUpsert[] {
    if (!Array.isArray(value)) return []
    const nodes = value.filter(isLiveNode)
    const dropped = value.length - nodes.length
    if (dropped > 0 && !this.warned) {
      this.warned = true
      this.log.warn("Live's script sent objects this app can't read; they are left out", {
        dropped,
      })
    }
    return nodes
  }

  changes(message: Message, seq: number): LiveChanges {
    const { upserts, deletes, orders, focus } = message
    return {
      upserts: this.nodes(upserts),
      deletes: textsOf(deletes),
      orders: orderLists(orders),
      ...(isFocus(focus) && { focus }),
      seq,
    }
  }

  applied({ results, state }: Message, seq: number): ApplyAnswer {
    if (!Array.isArray(results) || !isPlainObject(state)) throw scriptUnread()
    return { results: results.map(readResult), state: this.changes(state, seq) }
  }
}

const isText = (value: unknown): boolean => typeof value === 'string'
const isFlag = (value: unknown): boolean => typeof value === 'boolean'
const isTextList = (value: unknown): boolean => Array.isArray(value) && value.every(isText)
const isTextMap = (value: unknown): boolean =>
  isPlainObject(value) && Object.values(value).every(isText)

const RESULT_FIELDS = Object.entries({
  code: isText,
  error: isText,
  warnings: isTextList,
  skipped: isTextList,
  translated: isTextMap,
  pstate: isText,
  same: isFlag,
  backup: isText,
  kept: isFlag,
  crc: Number.isFinite,
  held: isFlag,
  firedAt: Number.isFinite,
  declined: isFlag,
  made: (value) => isFlag(value) || Number.isFinite(value),
  link: Number.isFinite,
  seconds: Number.isFinite,
  track: isFlag,
  failed: isTextMap,
} satisfies Record<Exclude<keyof CommandResult, 'ok'>, (value: unknown) => boolean>)

function readResult(value: unknown): CommandResult {
  if (!isPlainObject(value) || typeof value.ok !== 'boolean') {
    return { ok: false, code: 'protocol', error: 'an unreadable result' }
  }
  const fields = RESULT_FIELDS.filter(([field, isValid]) => isValid(value[field]))
  return { ok: value.ok, ...Object.fromEntries(fields.map(([field]) => [field, value[field]])) }
}
