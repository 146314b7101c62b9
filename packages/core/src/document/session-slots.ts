// Each track has one slot for each scene, and a slot holds one clip: a second one moves to a free slot.
import { SONG_ID } from '../base/index.ts'
import type { NodeStore } from './node-store.ts'

export const hasFreeSlot = (store: NodeStore, trackId: string): boolean =>
  store.children(SONG_ID, 'scene').some((scene) => !store.clipAt(trackId, scene.id))

/**
 * The scene where a clip finds its place on a track: the wanted one, else the next free one after it,
 * else the nearest free one before it.
 */
export function resolveSlot(
  store: NodeStore,
  trackId: string,
  wanted: string,
  clipId: string,
): string | null {
  const isFree = (sceneId: string): boolean => {
    const holder = store.clipAt(trackId, sceneId)
    return !holder || holder.id === clipId
  }
  if (isFree(wanted)) return wanted
  const scenes = store.children(SONG_ID, 'scene').map((scene) => scene.id)
  const at = scenes.indexOf(wanted)
  return scenes.slice(at + 1).find(isFree) ?? scenes.slice(0, at).findLast(isFree) ?? null
}
