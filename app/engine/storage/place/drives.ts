// The drive that a path lies on, as the person knows it.
import { win32 } from 'node:path'

export interface DriveInfo {
  root: string
  /** As messages call it. */
  name: string
}

const NETWORK_SHARE = /^\\\\[^\\]+\\[^\\]+/
const DRIVE_LETTER = /^([a-z]):/i
/** Where macOS and Linux show the drives that come and go; the last part is the drive's name. */
const MOUNTED = /^(?:\/Volumes|\/media\/[^/]+|\/run\/media\/[^/]+|\/mnt)\/([^/]+)/

export function driveOf(path: string, platform: NodeJS.Platform = process.platform): DriveInfo {
  if (platform !== 'win32') {
    const [root, name] = MOUNTED.exec(path) ?? []
    return root && name ? { root, name } : { root: '/', name: 'this computer' }
  }
  const [share] = NETWORK_SHARE.exec(path) ?? []
  if (share) return { root: `${share}\\`, name: share }
  const [, letter] = DRIVE_LETTER.exec(path) ?? []
  if (letter) return { root: `${letter.toUpperCase()}:\\`, name: `${letter.toUpperCase()}:` }
  const { root } = win32.parse(path)
  return { root, name: root }
}
