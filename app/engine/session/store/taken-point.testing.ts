// A stored point in the form in which a new one is saved.
import { inPieces } from '@vantoro/core'
import type { ResumePoint, TakenPoint } from './resume-point.ts'

export const takenPoint = ({ doc, live, ids, ...rest }: ResumePoint): TakenPoint => ({
  ...rest,
  doc: { ...doc, nodes: inPieces(doc.nodes) },
  live: { ...live, nodes: inPieces(live.nodes) },
  ids: inPieces(ids),
})
