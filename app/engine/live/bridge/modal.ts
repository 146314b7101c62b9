// What the script says about a dialog of Live's.
import { isPlainObject } from '@vantoro/core'

const LONGEST_LINE = 240

export interface ModalState {
  /** Live waits on a dialog. */
  waiting: boolean
  what?: 'message' | 'window'
  inside?: boolean
  /** The dialog blocks Live. */
  held?: boolean
  line?: string
  /** Wall time at which the wait began. */
  since?: number
  box?: [number, number]
  answered?: number
  answering?: boolean
}

export function parseModal(value: unknown): ModalState | null {
  if (!isPlainObject(value) || typeof value.waiting !== 'boolean') return null
  const { what, inside, held, line, since, box, answered, answering } = value
  const state: ModalState = { waiting: value.waiting }
  if (what === 'message' || what === 'window') state.what = what
  if (typeof inside === 'boolean') state.inside = inside
  if (typeof held === 'boolean') state.held = held
  if (typeof line === 'string') state.line = line.slice(0, LONGEST_LINE)
  if (Number.isFinite(since)) state.since = since as number
  if (Array.isArray(box) && box.length === 2 && box.every((n) => typeof n === 'number')) {
    state.box = box as [number, number]
  }
  if (Number.isFinite(answered)) state.answered = answered as number
  if (typeof answering === 'boolean') state.answering = answering
  return state
}
