// Starts the render program of a lent plug-in under the device's policy, and keeps that policy.
import type { Computer } from '../../live/index.ts'
import { NO_PROGRAM, WarmHost } from '../../render/index.ts'
import type { LendSandbox } from './lend-sandbox.ts'
import { NO_SANDBOX } from './lender/lent-instance.ts'
import type { LenderDeps } from './lender/types.ts'

export function sandboxedHosts(
  computer: Computer,
  sandbox: LendSandbox,
  tool: () => string | undefined,
): Pick<LenderDeps, 'host' | 'allow' | 'forget'> {
  return {
    async host(dev, plugin) {
      const exe = tool()
      if (exe === undefined) throw new Error(NO_PROGRAM)
      const { policy } = await sandbox.prepare(dev, plugin)
      const host = new WarmHost({ computer, exe, args: ['sandbox', policy] })
      try {
        if ((await host.start()).sandbox !== 'on') throw new Error(NO_SANDBOX)
        return host
      } catch (error) {
        await host.quit().catch(() => {})
        await sandbox.forget(dev)
        throw error
      }
    },
    async allow(dev, plugin, state, host) {
      const lines = await sandbox.more(dev, plugin, state)
      // The lend may have ended during the check, and a request would start its program again.
      if (host.running) await host.sandboxAdd(lines)
    },
    forget: (dev) => sandbox.forget(dev),
  }
}
