/*
 * Draws a clip's envelope for one target, after the list of points has passed its check.
 */
import type { Point } from '@vantoro/core'
import { drawEnvelope } from '../../actions/clips.ts'
import type { Live } from '../../live.ts'
import { Refusal } from '../../set/objects.ts'
import { text, type Command, type Result } from './fields.ts'
import { checkPointList } from '../../set/targets.ts'

export function envelope({ set }: Live, command: Command): Result {
  const clip = set.get(text(command, 'clip'), 'clip')
  // Absent points and `null` mean the same: they skip the check, and `drawEnvelope` gets `null` in
  // place of a list.
  const points = command.points ?? null
  const error = points === null ? null : checkPointList(points)
  if (error !== null) throw new Refusal('failed', error)
  drawEnvelope(set, clip, text(command, 'target'), points as Point[] | null)
  return {}
}
