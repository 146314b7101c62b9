// Live's objects and their changes, as the script sends them.
import { isPlainObject } from '@vantoro/core'
import type { Json, Logger, Props } from '@vantoro/core'
import { scriptUnread } from './bridge-error.ts'
import { orderLists, strings } from './message.ts'
import type { Message, OrderLists } from './message.ts'
import type { Moments } from './requests.ts'

/** One object of Live's tree. */
export interface LiveNode {
  id: string
  type: string
  parent: string | null
  props: Props
}

export interface LiveUpsert extends LiveNode {
  /** Live made the object since it last told of its tree. */
  new?: boolean
}

/** The person's place in Live: selection, transport, playhead. Passed on as sent. */
export type LiveFocus = Record<string, Json>

export interface LiveChanges {
  upserts: LiveUpsert[]
  deletes: string[]
  /** By "tracks", "returns", "scenes", "devices:<parent>" or "takes:<track>": the siblings' new order. */
  orders: OrderLists
  focus?: LiveFocus
  /** The message brought Live's undo history as well. */
  hist?: true
  /** The message's place on the stream. */
  seq?: number
  /** Of an answer: the place up to which the stream was read when its question was sent. */
  asked?: number
}

export interface LiveSnapshot {
  nodes: LiveNode[]
  orders: OrderLists
}

/** Live's answer to one command. */
export interface CommandResult {
  ok: boolean
  code?: string
  error?: string
  [field: string]: unknown
}

export interface ApplyAnswer {
  results: CommandResult[]
  state: LiveChanges
}

export function isLiveNode(value: unknown): value is LiveUpsert {
  if (!isPlainObject(value) || !isPlainObject(value.props)) return false
  const { id, type, parent } = value
  return (
    typeof id === 'string' &&
    typeof type === 'string' &&
    (parent === null || typeof parent === 'string')
  )
}

const isFocus = (value: unknown): value is LiveFocus => isPlainObject(value)

/** Reads records of objects, and says once in its life that some couldn't be read. */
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

  changes(message: Message, moments: Partial<Moments>): LiveChanges {
    const { upserts, deletes, orders, focus } = message
    return {
      upserts: this.nodes(upserts),
      deletes: strings(deletes),
      orders: orderLists(orders),
      ...(isFocus(focus) && { focus }),
      ...moments,
    }
  }

  applied({ results, state }: Message, moments: Moments): ApplyAnswer {
    if (!Array.isArray(results) || !isPlainObject(state)) throw scriptUnread()
    return { results: results.map(readResult), state: this.changes(state, moments) }
  }
}

const readResult = (value: unknown): CommandResult =>
  isPlainObject(value) && typeof value.ok === 'boolean'
    ? (value as CommandResult)
    : { ok: false, code: 'protocol', error: 'an unreadable result' }
