// Windows' own programs and folders.
import { win32 } from 'node:path'
import { expandVariables } from '../../live/index.ts'
import type { Computer, Environment } from '../../live/index.ts'

const REGISTRY_TIMEOUT_MS = 5000
const SHELL_FOLDERS =
  'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders'

/** By its whole path, so that no program of that name on the search path is run in its place. */
export const system32 = (program: string, env: Environment): string =>
  win32.join(env.SystemRoot || env.SYSTEMROOT || env.windir || 'C:\\Windows', 'System32', program)

export function documentsFromReg(output: string, env: Environment): string | undefined {
  const value = /Personal[ \t]+REG_(?:EXPAND_)?SZ[ \t]+(.+)/.exec(output)?.[1]?.trim()
  const folder = value && expandVariables(value, env)
  // reg.exe prints in the console's code page: a name that didn't decode is no folder to install into.
  return folder && !/[%\uFFFD]/.test(folder) ? folder : undefined
}

type Registry = Pick<Computer, 'platform' | 'env' | 'run'>

/** Keyed by the computer's record, so engines that share a process share nothing here. */
const DOCUMENTS = new WeakMap<Registry, Promise<string | undefined>>()

/** The Documents folder, which OneDrive or the person may have moved. The registry is asked once. */
export function windowsDocuments(computer: Registry): Promise<string | undefined> {
  let documents = DOCUMENTS.get(computer)
  if (!documents) DOCUMENTS.set(computer, (documents = askRegistry(computer)))
  return documents
}

async function askRegistry({ platform, env, run }: Registry): Promise<string | undefined> {
  if (platform !== 'win32') return undefined
  const query = ['query', SHELL_FOLDERS, '/v', 'Personal']
  const { code, stdout } = await run(system32('reg.exe', env), query, REGISTRY_TIMEOUT_MS)
  return code === 0 ? documentsFromReg(stdout, env) : undefined
}
