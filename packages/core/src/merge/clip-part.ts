// What a clip becomes that is cut.
import type { Doc, DocNode, DocOp, Props } from '../document/index.ts'
import { clipSpan } from '../words/index.ts'
import type { Span } from '../words/index.ts'
import { SAME_BEAT } from './arranged-clips.ts'
import { copyOps } from './recreate.ts'

/** The part of the clip that lies there. */
export function partOf({ props }: DocNode, [from, to]: Span): Props {
  const [loopStart, loopEnd] = [Number(props.loopStart), Number(props.loopEnd)]
  const beat = Number(props.startMarker ?? 0) + from - Number(props.start)
  const isLaterRound = props.looping === true && beat >= loopEnd && loopEnd > loopStart
  const startMarker = isLaterRound ? loopStart + ((beat - loopStart) % (loopEnd - loopStart)) : beat
  return { start: from, startMarker, length: to - from }
}

/** The parts of a clip on which none of the others lies. */
export function partsBeside(under: DocNode, over: readonly DocNode[]): Props[] {
  let spans = [clipSpan(under)]
  for (const [start, end] of over.map(clipSpan))
    spans = spans
      .flatMap(([from, to]): Span[] => [
        [from, Math.min(to, start)],
        [Math.max(from, end), to],
      ])
      // Each time: what is empty would double with every clip.
      .filter(([from, to]) => to - from > SAME_BEAT)
  return spans.map((span) => partOf(under, span))
}

/** What Live does to a clip when another one is put over a part of it; nothing if that covers all of it. */
export function cutOps(doc: Doc, under: DocNode, over: DocNode, piece: string): DocOp[] {
  const [first, behind] = partsBeside(under, [over])
  if (!first) return []
  const isCopied = !behind || doc.has(piece)
  const set: DocOp = { op: 'set', id: under.id, props: first }
  return isCopied ? [set] : [...copyOps(doc, under, piece, behind), set]
}
