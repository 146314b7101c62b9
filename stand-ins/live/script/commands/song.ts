import type { Live } from '../../live.ts'
import type { Props } from '../../set/objects.ts'

/** The transport stands among the song's settings in commands; here it is taken out of them. */
export function changeSong({ set: { stage } }: Live, asked: Props): Props {
  const { playing, recording, position, positionAt, ...props } = asked
  const from = typeof position === 'number' ? position : undefined
  const at = typeof positionAt === 'number' ? { t: positionAt } : {}
  if (typeof playing === 'boolean' && playing !== stage.playing) {
    stage.play(playing, from === undefined ? undefined : { at: from, ...at })
  } else if (from !== undefined) stage.jump(from, at.t)
  if (typeof recording === 'boolean' && recording !== stage.recording) stage.record(recording)
  return props
}
