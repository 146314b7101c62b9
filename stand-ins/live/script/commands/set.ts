import { change } from '../../actions/change.ts'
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
    set.ask({ do: 'load', object })
    const read = readDevice(set, preset)
    if (read) {
      set.tree.fill(object, read.inside)
      set.put(object, read.props)
    } else warnings.push(`preset: ${preset} can’t be read`)
  }
  const path = maybeText(command, 'path')
  if (path !== undefined) set.tree.set(object, '_path', path)
  const { skipped } = change(set, object, props)
  set.scriptNews?.tell(object.id, Object.keys(props))
  warnings.push(...routingWarnings(props, skipped))
  return {
    ...withWarnings(warnings),
    ...(skipped.length > 0 && { skipped }),
  }
}
