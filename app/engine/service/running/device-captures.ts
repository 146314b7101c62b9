// The captures of Live's own sound: the person's setting, the tracks that others wait for, "Render now".
import { textOf } from '@vantoro/core'
import type { SessionOptions } from '../../session/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import type { RunningSession } from './running-session.ts'

export class DeviceCaptures implements Flow {
  readonly calls: CallTable = {
    'capture.renderNow': ({ trackId }) => this.renderNow(textOf(trackId)),
  }

  private readonly ctx: ServiceContext

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
    ctx.events.on('settingsChanged', ({ captureDevices }) => {
      if (captureDevices !== undefined) ctx.current?.session.sync.devices.setCapture(captureDevices)
    })
  }

  sessionOptions(): Partial<SessionOptions> {
    return { capture: { capture: this.ctx.state.settings.captureDevices } }
  }

  wire(run: RunningSession): void {
    const { sync } = run.session
    run.on(sync, 'captures', () => {
      const view = sync.devices.view()
      const items = view.items.map(({ deviceId: _unit, ...item }) => item)
      if (items.length > 0) run.view.captures = { ...view, items }
      else delete run.view.captures
    })
  }

  private async renderNow(trackId: string): Promise<string> {
    const session = this.ctx.current?.session
    if (!session) return 'Render now works in a session.'
    if (session.client.role === 'viewer') return "You view this session: you can't render for it."
    return session.sync.devices.renderNow(trackId)
  }
}
