// Small accessors for the document's nodes.
import { MASTER_ID, SONG_ID, isArrangementClip, isFiniteNumber } from '@vantoro/core'
import type { Doc, DocNode, Json, Point, Props } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import { sortedByFirst } from './digests.ts'

export const songProps = (doc: Doc): Props => doc.get(SONG_ID)?.props ?? {}

/** The tracks, the returns and the main track. */
export const deviceOwners = (doc: Doc): DocNode[] => [
  ...doc.children(SONG_ID, 'track'),
  ...doc.children(SONG_ID, 'return'),
  doc.get(MASTER_ID)!,
]

/** The value of an on switch that is off. */
export const isOff = (value: Json | undefined): boolean => value === 0 || value === false

export const isSet = (value: Json | undefined): boolean => value === 1 || value === true

export const isTake = (clip: DocNode): boolean => clip.props.take != null

/** The song beat of an Arrangement clip; undefined for a Session clip. */
export function arrangementStart(clip: DocNode): number | undefined {
  const { start } = clip.props
  return isArrangementClip(clip) && isFiniteNumber(start) ? start : undefined
}

/** Most clips have none, and then their notes aren't walked to find out. */
export const envelopesOf = (doc: Doc, clipId: string): DocNode[] =>
  doc.childCount(clipId) > doc.noteCount(clipId) ? doc.children(clipId, 'envelope') : []

/** Of a lane or an envelope. */
export const targetOf = (node: DocNode): string => textProp(node, 'target') ?? ''

/** Of a lane or an envelope: the schema keeps them sorted by beat. */
export const storedPoints = ({ props }: DocNode): Point[] =>
  Array.isArray(props.points) ? (props.points as Point[]) : []

export interface KeyList {
  keys: readonly string[]
  prefixes: readonly string[]
}

/** The node's keys that have a value, sorted, without the listed ones. */
export const pairsExcept = (node: DocNode, { keys, prefixes }: KeyList): [string, Json][] =>
  sortedByFirst(
    Object.entries(node.props).filter(
      ([key, value]) =>
        value !== null && !keys.includes(key) && !prefixes.some((start) => key.startsWith(start)),
    ),
  )
