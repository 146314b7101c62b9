// What a clip becomes that is cut.
import type { DocNode, Props, Span } from '@vantoro/core'

/** The part of the clip that lies there. */
export function partOf({ props }: DocNode, [from, to]: Span): Props {
  const [loopStart, loopEnd] = [Number(props.loopStart), Number(props.loopEnd)]
  const beat = Number(props.startMarker) + from - Number(props.start)
  const isLaterRound = props.looping === true && beat >= loopEnd && loopEnd > loopStart
  const startMarker = isLaterRound ? loopStart + ((beat - loopStart) % (loopEnd - loopStart)) : beat
  return { start: from, startMarker, length: to - from }
}
