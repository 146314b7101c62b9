// A device whose samples are gone from this computer plays nothing, though the session has them: it loads
// the session's contents again, which come with copies of their files. The other way round, the session gets
// what was missing when the device was shared, as on a drive that was out.
import { isFileRef, messageOf } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { fileHash, presetStanding } from '../context/index.ts'
import { noteOwnCopy, readCopy, shareCopy } from './copies.ts'
import type { ReturnCare } from './return-care.ts'
import type { WatchScope } from './scope.ts'
import type { WatchLook } from './watched.ts'

export class LostSamples {
  private readonly scope: WatchScope
  private readonly care: Pick<ReturnCare, 'has'>
  /** By device: the contents and the missing files for which they were loaded again. */
  private readonly tried = new Map<string, string>()
  /** By device: the session's contents that were searched for samples that only this computer has. */
  private readonly searched = new Map<string, string>()

  constructor(scope: WatchScope, care: Pick<ReturnCare, 'has'>) {
    this.scope = scope
    this.care = care
  }

  noteLook(node: DocNode, { missing, present }: WatchLook): void {
    const { scope } = this
    const { ctx, hooks, presets } = scope
    const { id, props } = node
    if (!missing?.size) {
      this.tried.delete(id)
      if (present?.size) void this.shareFound(node, present)
      return
    }
    const tried = [fileHash(props.preset), fileHash(props.file), ...missing].join(' ')
    if (this.tried.get(id) === tried) return
    // A sample with a key of its own needs no preset: the planner sees that its file is gone.
    if (isFileRef(props.file) && scope.live(id)?.props._multisample !== true) {
      this.tried.set(id, tried)
      return hooks.dirty(id)
    }
    if (!presets.canReload || !presets.hasFiles(node, missing)) return
    // What the person changed goes to the session first.
    const { ahead, behind } = presetStanding(presets, node, scope.live(id))
    if (ahead || behind || this.care.has(id) || hooks.recordOpen(id)) return
    this.tried.set(id, tried)
    ctx.log.info("watchdog: a device's samples are gone from this computer: fetched again", {
      node: id,
      count: missing.size,
    })
    void this.reload(node)
  }

  forget(id: string): void {
    this.tried.delete(id)
    this.searched.delete(id)
  }

  private async shareFound(node: DocNode, present: ReadonlySet<string>): Promise<void> {
    const { ctx, presets, samples, canClaim } = this.scope
    const { id, props } = node
    const path = isFileRef(props.preset) && samples.cachedPath(props.preset)
    const { ahead, behind } = presetStanding(presets, node, this.scope.live(id))
    if (!path || !canClaim || ahead || behind || this.searched.get(id) === path) return
    this.searched.set(id, path)
    // The session nearly always has them all, and a large rack's file takes long to read.
    if (present.values().every((key) => presets.hasFiles(node, new Set([key])))) return
    const xml = await readCopy(path, ctx).catch(() => null)
    if (xml === null || presets.contentHere(xml).missing.isDisjointFrom(present)) return
    ctx.log.info('watchdog: samples that the session lacks are here now: shared', { node: id })
    if (!(await this.shareEdits(node))) this.forget(id)
  }

  private async reload(node: DocNode): Promise<void> {
    const { scope } = this
    const { id } = node
    const watched = scope.of(id)
    // The next look tries again.
    if (watched.edited && !(await this.shareEdits(node))) return this.forget(id)
    if (!scope.running || scope.objects.get(id) !== watched) return
    scope.presets.records.noteLoaded(id, null)
    scope.hooks.dirty(id)
  }

  /** Settings that no key carries may be in this Live alone. False when they can't be shared now. */
  private async shareEdits(node: DocNode): Promise<boolean> {
    const { scope } = this
    const { ctx, presets } = scope
    const { id, props } = node
    const live = scope.live(id)
    const copy =
      live &&
      (await shareCopy(scope, node, live).catch((error: unknown) =>
        ctx.log.info('watchdog: could not save a copy before its samples are fetched', {
          node: id,
          error: messageOf(error),
        }),
      ))
    const { preset } = scope.node(id)?.props ?? {}
    if (!copy || !scope.running || fileHash(preset) !== fileHash(props.preset)) return false
    if (isFileRef(preset) && presets.keyOf(preset) === copy.contentKey) return true
    noteOwnCopy(scope, id, copy)
    ctx.submit({ op: 'set', id, props: copy.props }, 'sync', [], true)
    return true
  }
}
