import type { Json } from '@vantoro/core'
import type { Live } from '../live.ts'
import type { Launch, Selection } from '../set/stage.ts'

export const play = ({ set: { stage } }: Live, { at }: { at?: number } = {}): void =>
  stage.play(true, at === undefined ? undefined : { at }, true)

export const stop = ({ set: { stage } }: Live): void => stage.play(false, undefined, true)

export const jump = ({ set: { stage } }: Live, { at }: { at: number }): void =>
  stage.jump(at, undefined, true)

export const launch = ({ set: { stage } }: Live, { what, id }: Pick<Launch, 'what' | 'id'>): void =>
  void stage.launch(what, id, true)

export const select = ({ set: { stage } }: Live, selection: Partial<Selection>): void =>
  stage.select(selection)

export const look = (
  { set: { stage } }: Live,
  { view }: { view: 'session' | 'arrangement' },
): void => stage.look(view)

/** Selects a stretch of time, or drags one about; null takes it away. */
export const mark = (
  { set: { stage } }: Live,
  { range, drag }: { range: Json; drag?: Json },
): void => stage.mark(range, drag)

/** Live's window comes to the front, or another program's does. */
export const front = ({ hands }: Live, { on }: { on: boolean }): void => hands.look(on)
