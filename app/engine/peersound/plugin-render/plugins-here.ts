// The status of each of the session's plug-ins in this computer's Live.
import { textProp } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { innerHere } from '../../render/index.ts'
import type { ChainPlugin } from '../../render/index.ts'
import type { ContentChecker } from '../base/ports.ts'

export class PluginsHere {
  private readonly ctx: SyncContext
  private readonly content: () => ContentChecker | undefined

  constructor(ctx: SyncContext, content: () => ContentChecker | undefined) {
    this.ctx = ctx
    this.content = content
  }

  /** Live's object for a node of the document. */
  live(id: string): LiveNode | undefined {
    return this.ctx.shadow.get(this.ctx.ids.toLive(id))
  }

  /** A device that Live is still to make counts as playing: nothing stands in for it meanwhile. */
  plays(id: string): boolean {
    const { ctx } = this
    const inner = innerHere(ctx, id)
    if (inner) return inner.arrives || !(inner.plugin?.missing || this.lacksContent(id))
    if (this.live(id)) return !this.isSilent(id)
    // Live is asked for it again now and then, which may wait for the person's pause, too.
    if (ctx.lackedPlugins.has(id)) return false
    return ctx.pauseWaits.has(id) || !(ctx.failed.has(id) || this.isKeptOut(id))
  }

  /** Live holds the device, but not its plug-in. */
  isPlaceholder(id: string): boolean {
    return this.live(id)?.props._pmissing === true
  }

  /** It is in Live and makes no sound. */
  isSilent(id: string): boolean {
    return this.isPlaceholder(id) || this.lacksContent(id)
  }

  lacksContent(id: string): boolean {
    return this.content()?.lacks(id) === true
  }

  isKeptOut(id: string): boolean {
    return this.content()?.keptOut(id) === true
  }

  /** They are on this computer, without what their sounds need: the content checks tell of that. */
  lackOnlyContent(ids: readonly string[]): boolean {
    return ids.every((id) => this.lacksContent(id) || this.isKeptOut(id))
  }

  /** As Live's browser has it, whatever the device was renamed to. */
  nameOf({ deviceId, name }: Pick<ChainPlugin, 'deviceId' | 'name'>): string {
    return textProp(this.ctx.client.doc.get(deviceId), 'insertName') || name
  }
}
