// FL Studio on this computer: whether it runs, and our script in its hardware settings folder.
import { existsSync } from 'node:fs'
import { copyFile, mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { renameWithRetry, system32 } from '../live/index.ts'
import type { Computer, Registry } from '../live/index.ts'
import { windowsDocuments } from '../setup/index.ts'

const SCRIPT_FILES = ['device_Vantoro.py', 'vantoro_native.pyd'] as const
const COMMAND_MS = 5000

type System = Registry & Pick<Computer, 'homeDir'>
export type ScriptState = 'unknown' | 'missing' | 'current' | 'outdated'

/** Only Windows is asked. */
export async function isFlRunning({ platform, env, run }: System): Promise<boolean> {
  if (platform !== 'win32') return false
  const query = ['/FI', 'IMAGENAME eq FL64.exe', '/NH', '/FO', 'CSV']
  const { code, stdout } = await run(system32('tasklist.exe', env), query, COMMAND_MS)
  return code === 0 && /"FL64\.exe"/i.test(stdout)
}

export async function documentsFolder(computer: System): Promise<string> {
  const folder = await windowsDocuments(computer)
  return folder && existsSync(folder) ? folder : join(computer.homeDir, 'Documents')
}

export const scriptTargetIn = (documents: string): string =>
  join(documents, 'Image-Line', 'FL Studio', 'Settings', 'Hardware', 'Vantoro')

export const hasScript = (folder: string): boolean =>
  SCRIPT_FILES.every((file) => existsSync(join(folder, file)))

export async function checkScript(
  source: string | undefined,
  target: string,
): Promise<ScriptState> {
  if (!existsSync(join(target, SCRIPT_FILES[0]))) return 'missing'
  if (!source) return 'unknown'
  try {
    for (const file of SCRIPT_FILES)
      if (!(await readFile(join(source, file))).equals(await readFile(join(target, file))))
        return 'outdated'
    return 'current'
  } catch {
    return 'outdated'
  }
}

export async function installScript(source: string, target: string): Promise<void> {
  await mkdir(target, { recursive: true })
  for (const file of SCRIPT_FILES) {
    const path = join(target, file)
    await copyFile(join(source, file), `${path}.part`)
    await renameWithRetry(`${path}.part`, path)
  }
}
