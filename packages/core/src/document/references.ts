// How nodes refer to each other beyond parent and child.
import type { Json } from '../base/index.ts'
import { CLIP_GROOVE_ID_KEY, DEFAULT_GROOVE_ID_KEY, DEFAULT_GROOVE_KEY } from '../schema/index.ts'
import type { NodeType } from '../schema/index.ts'
import type { NodeStore } from './node-store.ts'
import type { DocNode } from './types.ts'

/** The keys under which a node names its groove: by name and by the groove's node. */
export const GROOVE_REFS: Partial<Record<NodeType, { name: string; id: string }>> = {
  clip: { name: 'groove', id: CLIP_GROOVE_ID_KEY },
  song: { name: DEFAULT_GROOVE_KEY, id: DEFAULT_GROOVE_ID_KEY },
}

const SEND_LEVEL = /^(?:ov:)?send:(.*)$/s
const ANY_SEND = /^(?:(?:ov:)?send|sendOn):(.*)$/s

/** The return whose send level, or that level's override, the key holds. */
export const sendLevelReturn = (key: string): string | undefined => SEND_LEVEL.exec(key)?.[1]

/** The return that the key refers to in any way. */
export const sendReturn = (key: string): string | undefined => ANY_SEND.exec(key)?.[1]

/** The keys under which a track or a return refers to a return. */
export const sendKeys = (returnId: string): string[] => [
  `send:${returnId}`,
  `ov:send:${returnId}`,
  `sendOn:${returnId}`,
]

export const isReturn = (store: NodeStore, id: string): boolean => store.get(id)?.type === 'return'

export const isScene = (store: NodeStore, id: Json | undefined): id is string =>
  typeof id === 'string' && store.get(id)?.type === 'scene'

export function isGroupTrack(store: NodeStore, id: Json | undefined): boolean {
  const node = typeof id === 'string' ? store.get(id) : undefined
  return node?.type === 'track' && node.props['kind'] === 'group'
}

/** The clips on a take lane. */
export const takeClips = (store: NodeStore, take: DocNode): DocNode[] =>
  take.parent === null
    ? []
    : store.children(take.parent, 'clip').filter((clip) => clip.props['take'] === take.id)
