// This computer's id, as its system knows it; where the system gives none, one of our own.
import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isPlainObject } from '@vantoro/core'
import type { Computer } from '../computer.ts'
import { readJsonToReplace, runCommand, system32, writeJsonAtomic } from '../files/index.ts'
import { configDir } from './data-folder.ts'

const COMMAND_MS = 5000
const REGISTRY_KEY = 'HKEY_LOCAL_MACHINE\\SOFTWARE\\Microsoft\\Cryptography'
const MACHINE_GUID = /MachineGuid\s+REG_SZ\s+([0-9a-f-]{36})/i
const PLATFORM_UUID = /"IOPlatformUUID"\s*=\s*"([^"]+)"/
const ID_FILES = ['/etc/machine-id', '/var/lib/dbus/machine-id']

export type Machine = Partial<
  Pick<Computer, 'platform' | 'env' | 'run' | 'readSystemFile' | 'clock' | 'dataDir'>
>

export async function machineId(
  machine: Machine = {},
  folder = machine.dataDir ?? configDir(),
): Promise<string> {
  const ofSystem = await systemId(machine).catch(() => undefined)
  if (ofSystem) return ofSystem
  const file = join(folder, 'machine.json')
  const stored = await readJsonToReplace(file, machine)
  if (isPlainObject(stored) && typeof stored.id === 'string' && stored.id !== '') return stored.id
  const id = randomUUID()
  await writeJsonAtomic(file, { id }, machine)
  return id
}

async function systemId(machine: Machine): Promise<string | undefined> {
  const { platform = process.platform, env = process.env, run = runCommand } = machine
  if (platform === 'win32') {
    const query = ['query', REGISTRY_KEY, '/v', 'MachineGuid', '/reg:64']
    const { code, stdout } = await run(system32('reg.exe', env), query, COMMAND_MS)
    return code === 0 ? MACHINE_GUID.exec(stdout)?.[1]?.toLowerCase() : undefined
  }
  if (platform === 'darwin') {
    const query = ['-rd1', '-c', 'IOPlatformExpertDevice']
    const { code, stdout } = await run('/usr/sbin/ioreg', query, COMMAND_MS)
    return code === 0 ? PLATFORM_UUID.exec(stdout)?.[1] : undefined
  }
  const read = machine.readSystemFile ?? ((path: string) => readFile(path, 'utf8'))
  for (const file of ID_FILES) {
    const id = (await read(file).catch(() => '')).trim()
    if (id) return id
  }
  return undefined
}
