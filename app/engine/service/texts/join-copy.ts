// The stages and texts of joining from a copy of a collaborator's Set.
import { decimalSizeText } from '@vantoro/core'
import type { JoinCopyEvent } from '../../session/index.ts'
import type { Joining } from '../types/index.ts'

export function joinAfter(joining: Joining, progress: JoinCopyEvent): Joining {
  const { files: _files, objects: _objects, from: _from, ...rest } = joining
  if (progress.stage === 'skipped')
    return { ...rest, stage: 'bringing', way: 'pieces', why: progress.why }
  const copy = { ...rest, way: 'copy', from: progress.from } as const
  if (progress.stage !== 'files')
    return { ...copy, stage: progress.stage === 'opened' ? 'bringing' : progress.stage }
  const { done, of, bytes, total } = progress
  return { ...copy, stage: 'files', files: { done, of, bytes, total } }
}

export const BRINGING_STEP = 'Bringing the session into Live…'

export function joinCopyStep(progress: JoinCopyEvent): string {
  if (progress.stage === 'asking') return `Asking ${progress.from} for their Set…`
  if (progress.stage === 'opening') return `Opening ${progress.from}'s Set in Live…`
  if (progress.stage !== 'files') return BRINGING_STEP
  const { from, done, of, bytes, total } = progress
  return of > 0
    ? `Getting ${from}'s Set: ${done} of ${of} files (${decimalSizeText(bytes)} of ${decimalSizeText(total)})…`
    : `Getting ${from}'s Set…`
}
