// The person duplicates a scene in which somebody else's clip lies that Live lacks until its file is here: it is in the
// copy too.
import { copyOps } from '@vantoro/core'
import type { LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'

/** `scene` is new in Live. Where it holds as many clips as the one before it, it is that one's copy. */
export function copyAwaited(scope: CaptureScope, scene: LiveNode): void {
  const { ctx, doc, managers } = scope
  const { computer, ids, shadow, submit } = ctx
  const awaited = managers.samples.waiters().flatMap((id) => doc.get(id) ?? [])
  if (awaited.length === 0) return
  const scenes = shadow.orders.get('scenes') ?? []
  const original = scenes[scenes.indexOf(scene.id) - 1]
  const clips = (shadow.orders.get('tracks') ?? []).flatMap((id) => shadow.children(id, 'clip'))
  const [copies, originals] = [scene.id, original].map(
    (id) => clips.filter(({ props }) => props.scene === id).length,
  )
  if (!original || !copies || copies !== originals) return
  for (const clip of awaited.filter(({ props }) => props.scene === ids.toDoc(original))) {
    const id = computer.newId()
    for (const op of copyOps(doc, clip, id, { scene: ids.toDoc(scene.id) })) submit(op)
    scope.giveBack(id)
  }
}
