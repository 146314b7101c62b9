// Where this installation keeps its own files.
import { homedir } from 'node:os'
import { join } from 'node:path'

export type Environment = Readonly<Record<string, string | undefined>>

/** The Remote Script's own folder, which no environment variable moves. */
export const homeFolder = (homeDir = homedir()): string => join(homeDir, '.kestrin')

export const configDir = (env: Environment = process.env, homeDir?: string): string =>
  env.KESTRIN_HOME || homeFolder(homeDir)

export const cacheDir = (env?: Environment): string => join(configDir(env), 'cache')

/** Fills in Windows' "%NAME%", in any letter case. A variable that isn't set stays as written. */
export function expandVariables(text: string, env: Environment): string {
  const values = new Map(Object.entries(env).map(([name, value]) => [name.toLowerCase(), value]))
  return text.replace(
    /%([^%]+)%/g,
    (whole, name: string) => values.get(name.toLowerCase()) ?? whole,
  )
}
