// Live's own undo history, as its script reports it after every step.
import { isCount, isPlainObject } from '@vantoro/core'

const MOST_STEPS = 64
const LONGEST_TEXT = 120
const MOST = 2 ** 32 - 1

const STEP_KINDS = ['person', 'script', 'helper'] as const
export type StepKind = (typeof STEP_KINDS)[number] | 'unknown'

export interface UndoStep {
  serial: number
  kind: StepKind
  text?: string
}

export interface UndoHist {
  seq: number
  /** The newest step Live has made. */
  serial: number
  /** The step that undo would take back; 0 for none. */
  top: number
  /** The step that redo would bring back; 0 for none. */
  redo: number
  open: boolean
  steps: UndoStep[]
  ack?: { seq: number; serial: number }
  topText?: string
  redoText?: string
  /** It came without changes. */
  alone?: true
}

const isSerial = (value: unknown): value is number => isCount(value, MOST)

/** Live's name of a step, cut to what a line can show. */
export const stepText = (value: unknown): string | null =>
  typeof value === 'string' && value !== '' ? value.slice(0, LONGEST_TEXT) : null

export function parseHist(value: unknown): UndoHist | null {
  if (!isPlainObject(value) || !isSerial(value.seq) || !isSerial(value.serial)) return null
  const { seq, serial, top, redo, open, steps, ack } = value
  const hist: UndoHist = {
    seq,
    serial,
    top: isSerial(top) ? top : 0,
    redo: isSerial(redo) ? redo : 0,
    open: open === true,
    steps: Array.isArray(steps) ? steps.slice(0, MOST_STEPS).flatMap(parseStep) : [],
  }
  if (isPlainObject(ack) && isSerial(ack.seq) && isSerial(ack.serial)) {
    hist.ack = { seq: ack.seq, serial: ack.serial }
  }
  const topText = stepText(value.topText)
  const redoText = stepText(value.redoText)
  if (topText) hist.topText = topText
  if (redoText) hist.redoText = redoText
  return hist
}

function parseStep(value: unknown): UndoStep[] {
  if (!isPlainObject(value) || !isSerial(value.serial) || value.serial === 0) return []
  const kind = STEP_KINDS.find((known) => known === value.kind) ?? 'unknown'
  const text = stepText(value.text)
  return [{ serial: value.serial, kind, ...(text && { text }) }]
}
