// Calls that the main process carries out once the engine has checked them and named their target.
import { dirname } from 'node:path'
import { textOf } from '@vantoro/core'
import { backupRoot } from '../../sets/index.ts'
import { liveInstall, remoteScriptsOf } from '../../setup/index.ts'
import { missingRefusal } from '../../storage/index.ts'
import { ServiceError, logFileOf } from '../base/index.ts'
import type { CallTable, ServiceContext } from '../base/index.ts'

/** The FL flavour's engine takes these calls before the service sees them. */
function liveOnly(): never {
  throw new Error('This build of Vantoro works with Ableton Live only.')
}

export const systemCalls = (ctx: ServiceContext): CallTable => ({
  'system.open': async ({ what }) => ({ path: await pathOf(what, ctx) }),
  'system.pickFolder': () => ({ path: null }),
  'system.openUrl': (params) => {
    const url = textOf(params.url)
    if (!/^https?:\/\//i.test(url)) throw new ServiceError('Only web links can be opened.')
    return { url }
  },
  'fl.daw': liveOnly,
  'fl.setup': liveOnly,
})

async function pathOf(what: unknown, ctx: ServiceContext): Promise<string | null> {
  const { computer, hooks, live } = ctx
  switch (what) {
    case 'cache': {
      const missing = await hooks.storage.missingNow()
      if (missing) throw new ServiceError(missingRefusal(missing), 'storage_missing')
      return hooks.storage.location()
    }
    case 'logs':
      return dirname(logFileOf(ctx))
    case 'backups':
      return backupRoot(computer)
    case 'data':
      return computer.dataDir
    case 'script': {
      const choice = await liveInstall(live.welcome, computer)
      if (!choice) throw new ServiceError("Ableton Live wasn't found on this computer.")
      return remoteScriptsOf(choice.install.userLibrary)
    }
    default:
      return null
  }
}
