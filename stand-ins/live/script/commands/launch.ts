/*
 * Launches or stops clips and scenes, first starting the song if the command asks for it, and
 * answers with the time that the launch gives back.
 */
import type { Live } from '../../live.ts'
import { Refusal } from '../../set/objects.ts'
import { maybeNumber, maybeText, text, type Command, type Result } from './fields.ts'

export function launch({ set }: Live, command: Command): Result {
  const what = text(command, 'what')
  const id = maybeText(command, 'id')
  if (what !== 'clip' && what !== 'scene' && what !== 'stop' && what !== 'stopAll') {
    throw new Refusal('protocol', `“${what}” can’t be launched`)
  }
  // Apart from `stopAll`, the object is looked up before the song is started.
  if (what !== 'stopAll') set.get(id ?? '')
  const position = maybeNumber(command, 'position')
  // A song that plays already isn't started again, and `position` then has no effect.
  const starts = command.start === true && !set.ui.playing
  if (starts && position !== undefined) {
    const t = maybeNumber(command, 'positionAt')
    set.ui.play(true, { at: position, ...(t !== undefined && { t }) })
  }
  return { firedAt: set.ui.launch(what, id, false) }
}
