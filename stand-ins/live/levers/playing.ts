import type { Json } from '@vantoro/core'
import type { Live } from '../live.ts'
import type { Launch, Selection } from '../set/ui-state.ts'

export const play = ({ set: { ui } }: Live, { at }: { at?: number } = {}): void =>
  ui.play(true, at === undefined ? undefined : { at }, true)

export const stop = ({ set: { ui } }: Live): void => ui.play(false, undefined, true)

export const jump = ({ set: { ui } }: Live, { at }: { at: number }): void =>
  ui.jump(at, undefined, true)

export const launch = ({ set: { ui } }: Live, { what, id }: Pick<Launch, 'what' | 'id'>): void =>
  void ui.launch(what, id, true)

/** The tracks play the Arrangement again, and not what was launched on them. */
export const backToArrangement = ({ playerFeed }: Live): void => playerFeed.backToArrangement()

export const select = ({ set: { ui } }: Live, selection: Partial<Selection>): void =>
  ui.select(selection)

export const look = ({ set: { ui } }: Live, { view }: { view: 'session' | 'arrangement' }): void =>
  ui.showView(view)

/** Selects a stretch of time, or drags one about; null takes it away. */
export const mark = ({ set: { ui } }: Live, { range, drag }: { range: Json; drag?: Json }): void =>
  ui.selectRange(range, drag)

/** Live's window comes to the front, or another program's does. */
export const front = ({ inputTracker }: Live, { on }: { on: boolean }): void =>
  inputTracker.look(on)
