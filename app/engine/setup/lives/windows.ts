// The Documents folder, as Windows knows it.
import { expandVariables, readRegistry } from '../../live/index.ts'
import type { Registry } from '../../live/index.ts'

const SHELL_FOLDERS =
  'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders'

/** Keyed by the computer's record, so engines that share a process share nothing here. */
const DOCUMENTS = new WeakMap<Registry, Promise<string | undefined>>()

/** Where OneDrive or the person may have moved it. The registry is asked once. */
export function windowsDocuments(computer: Registry): Promise<string | undefined> {
  let documents = DOCUMENTS.get(computer)
  if (!documents) DOCUMENTS.set(computer, (documents = askRegistry(computer)))
  return documents
}

async function askRegistry(computer: Registry): Promise<string | undefined> {
  const [folders] = await readRegistry(SHELL_FOLDERS, computer)
  const folder = expandVariables(folders?.values.get('Personal') ?? '', computer.env)
  return folder && !folder.includes('%') ? folder : undefined
}
