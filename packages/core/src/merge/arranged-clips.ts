// The clips of the Arrangement, and where they lie.
import { SONG_ID } from '../base/index.ts'
import type { Doc, DocNode } from '../document/index.ts'
import { SAME_BEAT, isArrangementClip } from '../words/index.ts'

export { SAME_BEAT } from '../words/index.ts'

export const near = (a: number, b: number): boolean => Math.abs(a - b) < SAME_BEAT

export const startOf = ({ props }: DocNode): number => Number(props.start)
export const lengthOf = ({ props }: DocNode): number => Number(props.length)
export const endOf = (clip: DocNode): number => startOf(clip) + lengthOf(clip)

export const arrangedClips = (doc: Pick<Doc, 'children'>): DocNode[] =>
  doc
    .children(SONG_ID, 'track')
    .flatMap(({ id }) => doc.children(id, 'clip'))
    .filter(isArrangementClip)
