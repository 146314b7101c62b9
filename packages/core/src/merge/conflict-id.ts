import { deriveId } from '../base/index.ts'
import type { ConflictKind } from './types.ts'

/** One id per conflict, whoever merges and in whatever order the keys come. */
export const conflictId = (
  author: string,
  target: string,
  kind: ConflictKind,
  keys: readonly string[],
): string => deriveId(author, 'conflict', target, kind, keys.toSorted().join(','))
