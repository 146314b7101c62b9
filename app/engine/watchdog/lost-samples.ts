// A device whose samples are gone from this computer plays nothing, though the session has them: it loads
// the session's contents again, which come with copies of their files.
import type { DocNode } from '@vantoro/core'
import { fileHash, presetStanding } from '../context/index.ts'
import type { ReturnCare } from './return-care.ts'
import type { WatchScope } from './scope.ts'
import type { WatchLook } from './watched.ts'

export class LostSamples {
  private readonly scope: WatchScope
  private readonly care: Pick<ReturnCare, 'has'>
  /** By device: the contents and the missing files for which they were loaded again. */
  private readonly tried = new Map<string, string>()

  constructor(scope: WatchScope, care: Pick<ReturnCare, 'has'>) {
    this.scope = scope
    this.care = care
  }

  noteLook(node: DocNode, { missing }: WatchLook): void {
    const { scope } = this
    const { ctx, hooks, presets } = scope
    const { id, props } = node
    if (!missing?.size) return void this.tried.delete(id)
    const tried = [fileHash(props.preset), ...missing].join(' ')
    if (this.tried.get(id) === tried || !presets.canReload || !presets.hasFiles(node, missing))
      return
    // What the person changed goes to the session first.
    const { ahead, behind } = presetStanding(presets, node, scope.live(id))
    if (ahead || behind || this.care.has(id) || hooks.recordOpen(id)) return
    if (scope.objects.get(id)?.edited) return
    this.tried.set(id, tried)
    ctx.log.info("watchdog: a device's samples are gone from this computer: fetched again", {
      node: id,
      count: missing.size,
    })
    presets.records.noteLoaded(id, null)
    hooks.dirty(id)
  }

  forget(id: string): void {
    this.tried.delete(id)
  }
}
