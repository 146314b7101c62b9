// Tells the person how sharing and copying went, each thing once.
import { nodePath } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { UNNAMED, pluginName } from '../checks/index.ts'
import type { ContentSharesHooks } from './options.ts'

export class ShareNotices {
  private readonly ctx: SyncContext
  private readonly hooks: ContentSharesHooks
  /** The text last told, by device and key. */
  private readonly said = new Map<string, string>()

  constructor(ctx: SyncContext, hooks: ContentSharesHooks) {
    this.ctx = ctx
    this.hooks = hooks
  }

  /** The names by which the texts call a device's patch. */
  patchOf(deviceId: string): { plugin: string; track: string | undefined } {
    const { doc } = this.ctx.client
    const device = doc.get(deviceId)
    const parent = doc.get(device?.parent ?? '')
    return {
      plugin: (device && pluginName(device)) || UNNAMED,
      track: parent?.type === 'track' ? textProp(parent, 'name') : undefined,
    }
  }

  /** Without a code it is only a line in the activity. */
  tell(
    deviceId: string,
    key: string,
    text: string,
    code?: 'plugin_share' | 'plugin_share_info',
  ): void {
    const { ctx } = this
    if (this.said.get(`${deviceId}|${key}`) === text) return
    this.said.set(`${deviceId}|${key}`, text)
    if (code) ctx.problem({ nodeId: deviceId, code, message: text })
    this.hooks.report?.({ deviceId, where: nodePath(ctx.client.doc, deviceId), text })
  }
}
