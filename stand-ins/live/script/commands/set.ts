/*
 * Changes the properties of one object. For a song, the transport's fields are acted on first and
 * taken out. Then a preset is loaded if one is named, the keys are translated, and what is left
 * goes through `change`. The answer tells which keys were skipped or translated.
 */
import { change } from '../../actions/change.ts'
import { reloadDevice } from '../../actions/devices.ts'
import { translatedKeys } from '../../actions/racks.ts'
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
import type { Props } from '../../set/objects.ts'

export function set(live: Live, command: Command): Result {
  const { set } = live
  const object = set.get(text(command, 'id'))
  const asked = object.type === 'song' ? changeSong(live, propsOf(command)) : propsOf(command)
  const warnings: string[] = []
  const preset = maybeText(command, 'preset')
  if (preset !== undefined) {
    const read = readDevice(set, preset, warnings)
    if (read) reloadDevice(set, object, read)
  }
  // Done after the preset is loaded, so it goes by the object as it stands then. A key without a
  // translation keeps its name.
  const translated = translatedKeys(object, asked)
  const props = Object.fromEntries(
    Object.entries(asked).map(([key, value]) => [translated[key] ?? key, value]),
  )
  const path = maybeText(command, 'path')
  if (path !== undefined) set.tree.set(object, '_path', path)
  // Has to be worked out before `change`, which can alter `warping`. Only a switch from `false` to
  // `true` counts.
  const warps = object.props.warping === false && props.warping === true
  const { skipped } = change(set, object, props)
  // The question is left out only if both conditions hold. The command is answered without waiting
  // for the dialog.
  if (warps && !(live.offers('warp-answer') && live.services.fades === 'ready')) {
    void live.dialog.ask('Should the clip keep the timing that it has?')
  }
  // Includes the keys under their translated names, skipped ones too.
  set.scriptPending?.include(object.id, Object.keys(props))
  warnings.push(...routingWarnings(props, skipped))
  return {
    ...withWarnings(warnings),
    ...(skipped.length > 0 && { skipped }),
    ...(Object.keys(translated).length > 0 && { translated }),
  }
}

/** The transport stands among the song's settings in commands; here it is taken out of them. */
function changeSong({ set: { ui } }: Live, asked: Props): Props {
  const { playing, recording, position, positionAt, ...props } = asked
  const from = typeof position === 'number' ? position : undefined
  const at = typeof positionAt === 'number' ? { t: positionAt } : {}
  // Only a real change of `playing` calls `play`. If the song plays and the command has `playing`
  // true with position 16, it jumps to 16 instead.
  if (typeof playing === 'boolean' && playing !== ui.playing) {
    ui.play(playing, from === undefined ? undefined : { at: from, ...at })
  } else if (from !== undefined) ui.jump(from, at.t)
  if (typeof recording === 'boolean' && recording !== ui.recording) ui.record(recording)
  return props
}
