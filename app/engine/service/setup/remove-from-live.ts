// The uninstaller has the app take itself out of Live first: the script and the Player.
import type { Computer } from '../../live/index.ts'
import { installPlayer, playerState } from '../../peersound/index.ts'
import {
  findLiveInstalls,
  remoteScriptsOf,
  removeRemoteScripts,
  userLibrariesOf,
} from '../../setup/index.ts'
import type { ScriptRemoval } from '../../setup/index.ts'

const NOT_REMOVED = { cancelled: 'declined', unavailable: 'unavailable', failed: 'failed' } as const

interface PlayerRemoval {
  player: 'none' | 'removed' | 'declined' | 'unavailable' | 'failed'
  reason?: string
}

export type RemovalResult = ScriptRemoval & PlayerRemoval

/** Goes on whatever a single step does. */
export async function removeFromLive(computer: Computer): Promise<RemovalResult> {
  const scripts: ScriptRemoval = { removed: [], left: [] }
  for (const library of userLibrariesOf(await findLiveInstalls(computer))) {
    const { removed, left } = await removeRemoteScripts(remoteScriptsOf(library))
    scripts.removed.push(...removed)
    scripts.left.push(...left)
  }
  return { ...scripts, ...(await removePlayer(computer)) }
}

async function removePlayer(computer: Computer): Promise<PlayerRemoval> {
  const state = await playerState(computer)
  if (state === 'unavailable') return { player: 'unavailable' }
  if (state === 'missing') return { player: 'none' }
  const result = await installPlayer('uninstall', computer)
  return result.ok
    ? { player: 'removed' }
    : { player: NOT_REMOVED[result.code], reason: result.reason }
}
