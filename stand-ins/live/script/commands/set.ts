import { change } from '../../actions/change.ts'
import { reloadDevice } from '../../actions/devices.ts'
import { readDevice } from '../../file/presets.ts'
import type { Live } from '../../live.ts'
import {
  maybeText,
  propsOf,
  routingWarnings,
  text,
  withWarnings,
  type Command,
  type Result,
} from './fields.ts'
import { changeSong } from './song.ts'

export function set(live: Live, command: Command): Result {
  const { set } = live
  const object = set.get(text(command, 'id'))
  const props = object.type === 'song' ? changeSong(live, propsOf(command)) : propsOf(command)
  const warnings: string[] = []
  const preset = maybeText(command, 'preset')
  if (preset !== undefined) {
    const read = readDevice(set, preset)
    if (read) reloadDevice(set, object, read)
    else warnings.push(`preset: ${preset} can’t be read`)
  }
  const path = maybeText(command, 'path')
  if (path !== undefined) set.tree.set(object, '_path', path)
  const warps = object.props.warping === false && props.warping === true
  const { skipped } = change(set, object, props)
  if (warps && !(live.offers('warp-answer') && live.services.fades === 'ready')) {
    void live.dialog.ask('Should the clip keep the timing that it has?')
  }
  set.scriptNews?.tell(object.id, Object.keys(props))
  warnings.push(...routingWarnings(props, skipped))
  return {
    ...withWarnings(warnings),
    ...(skipped.length > 0 && { skipped }),
  }
}
