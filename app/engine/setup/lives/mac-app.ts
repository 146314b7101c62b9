// The application bundle that a Live on macOS runs from.
import { join } from 'node:path'
import type { Computer } from '../../live/index.ts'
import { readTextIfThere } from '../disk.ts'
import { parseLiveVersion } from '../live-version.ts'

export const PS_TIMEOUT_MS = 5000
export const MAC_PROGRAM = '/Contents/MacOS/Live'
const BUNDLE = '.app'

/** The bundle that a program lies in. */
export function appOfProgram(program: string | undefined): string | undefined {
  const at = program?.indexOf(`${BUNDLE}/`) ?? -1
  return at > 0 ? program?.slice(0, at + BUNDLE.length) : undefined
}

/** Of a bundle, or of a program inside it. */
export const macAppName = (path: string): string | undefined =>
  /([^/]+)\.app(?:\/|$)/.exec(path)?.[1]

export async function macAppOf(
  pid: number | undefined,
  { run }: Pick<Computer, 'run'>,
): Promise<string | undefined> {
  if (!pid) return undefined
  const { code, stdout } = await run('ps', ['-p', String(pid), '-o', 'comm='], PS_TIMEOUT_MS)
  return code === 0 ? appOfProgram(stdout.trim()) : undefined
}

export async function macAppVersion(application: string): Promise<string | undefined> {
  const list = (await readTextIfThere(join(application, 'Contents', 'Info.plist'))) ?? ''
  const text = /<key>CFBundleShortVersionString<\/key>\s*<string>([^<]*)</.exec(list)?.[1]
  return parseLiveVersion(text)?.text
}
