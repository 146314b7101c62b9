// The folders that Live and the Player write to, whose disks are watched beside the app's own.
import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { StorageComputer, StorageManager } from '../manager/index.ts'
import type { StorageHost } from './storage-host.ts'

type Host = Pick<StorageHost, 'live'>

export function playerDir({ env, platform, homeDir }: StorageComputer, host: Host): string | null {
  // The Player's folder is the user's: an engine with a home of its own must not clean it.
  if (env.KESTRIN_HOME) return null
  const named = host.live()?.player?.folder
  if (named) return named
  if (platform !== 'win32') return null
  const folder = join(env.LOCALAPPDATA || join(homeDir, 'AppData', 'Local'), 'Kestrin', 'player')
  return existsSync(folder) ? folder : null
}

/** Where Live records while its Set isn't saved. */
function recordingsDir({ homeDir }: StorageComputer): string {
  const documents = join(homeDir, 'Documents')
  const recordings = join(documents, 'Ableton', 'Live Recordings')
  return existsSync(recordings) ? recordings : documents
}

export function followLive(manager: StorageManager, computer: StorageComputer, host: Host): void {
  const set = host.live()?.set.path
  manager.follow('set', set ? dirname(set) : null)
  manager.follow('recordings', set ? null : recordingsDir(computer))
  manager.follow('player', playerDir(computer, host))
}
