// Windows' registry, as text: reg.exe prints in the console's code page, which lacks most of the names
// that people give their folders, but exports to a file as UTF-16.
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { join, win32 } from 'node:path'
import type { Computer } from '../computer.ts'
import type { Environment } from '../settings/index.ts'

const EXPORT_MS = 5000
/** A key's name; or a value's, with its text as it is or as the bytes of one that names variables. */
const ENTRY =
  /^(?:\[(.+)\]|"((?:\\[^]|[^"\\])*)"=(?:"((?:\\[^]|[^"\\])*)"|hex\(2\):([\da-f,\\\s]*)))/gm

export type Registry = Pick<Computer, 'platform' | 'env' | 'run' | 'tempDir'>

export interface RegistryKey {
  /** From the root on, as "HKEY_CURRENT_USER\Software". */
  key: string
  /** Its texts by their names. */
  values: Map<string, string>
}

/** By its whole path: Windows runs a program of that name in its place that lies in the current folder. */
export const system32 = (program: string, env: Environment): string =>
  win32.join(env.SystemRoot || env.SYSTEMROOT || env.windir || 'C:\\Windows', 'System32', program)

export const powershell = (env: Environment): string =>
  system32('WindowsPowerShell\\v1.0\\powershell.exe', env)

/** The key and those below it; none when it doesn't exist or isn't told, nor on other systems. */
export async function readRegistry(
  key: string,
  { platform, env, run, tempDir }: Registry,
): Promise<RegistryKey[]> {
  if (platform !== 'win32') return []
  const folder = await mkdtemp(join(tempDir, 'vantoro-registry-')).catch(() => undefined)
  if (!folder) return []
  const file = join(folder, 'key.reg')
  try {
    const { code } = await run(system32('reg.exe', env), ['export', key, file, '/y'], EXPORT_MS)
    return code === 0 ? parseExport(await readFile(file, 'utf16le')) : []
  } catch {
    return []
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {})
  }
}

function parseExport(text: string): RegistryKey[] {
  const keys: RegistryKey[] = []
  const plain = (escaped: string): string => escaped.replace(/\\([^])/g, '$1')
  for (const [, key, name = '', value = '', bytes] of text.matchAll(ENTRY)) {
    if (key) keys.push({ key, values: new Map() })
    else keys.at(-1)?.values.set(plain(name), bytes ? textOfBytes(bytes) : plain(value))
  }
  return keys
}

const textOfBytes = (hex: string): string =>
  Buffer.from(hex.replace(/[^\da-f]/g, ''), 'hex')
    .toString('utf16le')
    .replace(/\0+$/, '')
