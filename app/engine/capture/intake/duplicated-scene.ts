// The person duplicates a scene in which somebody else's clip lies that Live lacks until its file is here: it is in the
// copy too.
import { copyOps } from '@vantoro/core'
import type { LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'
import { isCopy } from './launched-copies.ts'

/** `scene` is new in Live. Where it holds the same clips as the one before it, it is that one's copy. */
export function copyAwaited(scope: CaptureScope, scene: LiveNode): void {
  const { ctx, doc, managers } = scope
  const { computer, ids, shadow, submit } = ctx
  const awaited = managers.samples.waiters().flatMap((id) => doc.get(id) ?? [])
  if (awaited.length === 0) return
  const scenes = shadow.orders.get('scenes') ?? []
  const original = scenes[scenes.indexOf(scene.id) - 1]
  if (!original) return
  const clips = (shadow.orders.get('tracks') ?? []).flatMap((id) => shadow.children(id, 'clip'))
  const clipsIn = (id: string): LiveNode[] => clips.filter(({ props }) => props.scene === id)
  const [copies, originals] = [clipsIn(scene.id), clipsIn(original)]
  const isOriginals = (clip: LiveNode, i: number): boolean =>
    clip.parent === originals[i]!.parent && isCopy(shadow, clip, originals[i]!)
  if (copies.length === 0 || copies.length !== originals.length || !copies.every(isOriginals))
    return
  for (const clip of awaited.filter(({ props }) => props.scene === ids.toDoc(original))) {
    const id = computer.newId()
    for (const op of copyOps(doc, clip, id, { scene: ids.toDoc(scene.id) })) submit(op)
    scope.giveBack(id)
  }
}
