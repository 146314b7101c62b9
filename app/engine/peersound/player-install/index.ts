// Puts the Player plug-in where Live looks for VST3 plug-ins, and takes it out again.
import type { Computer } from '../../live/index.ts'
import { installMacPlayer } from './mac-copy.ts'
import type { PlayerInstallResult, PlayerOperation, PlayerPlace } from './player-files.ts'
import { installWindowsPlayer } from './windows-setup.ts'

export { installedPlayerBundle, installedPlayerPath, playerState } from './player-files.ts'
export type { PlayerInstallResult } from './player-files.ts'

/** Never fails; after an installation that didn't succeed, the installed Player is as it was. */
export const installPlayer = (
  op: PlayerOperation,
  computer: PlayerPlace & Pick<Computer, 'clock' | 'pid' | 'run' | 'spawn'>,
): Promise<PlayerInstallResult> =>
  computer.platform === 'darwin'
    ? installMacPlayer(op, computer)
    : installWindowsPlayer(op, computer)
