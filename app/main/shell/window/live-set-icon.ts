// The icon that this computer shows for Live Set files.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import { expandVariables, system32 } from '../../../engine/live/index.ts'
import type { Computer } from '../../../engine/live/index.ts'
import type { Desktop } from '../desktop.ts'

const LARGEST_SIDE = 128
const REGISTRY_TIMEOUT_MS = 5000

type Host = Pick<Computer, 'platform' | 'env' | 'run'>

/** A PNG data address, or null. */
export async function liveSetIcon(
  { app, system }: Desktop,
  computer: Host,
  log: Logger,
): Promise<string | null> {
  try {
    const file = computer.platform === 'win32' ? await registeredIcon('.als', computer) : null
    const picture =
      (file?.toLowerCase().endsWith('.ico') ? system.loadPicture(file) : null) ??
      (await system.fileIcon(join(app.folder('temp'), 'Live Set.als')))
    if (!picture) return null
    return (picture.width > LARGEST_SIDE ? picture.resized(LARGEST_SIDE) : picture).toDataUrl()
  } catch (error) {
    log.warn("couldn't get a Live Set's icon", { error: messageOf(error) })
    return null
  }
}

async function registeredIcon(extension: string, { env, run }: Host): Promise<string | null> {
  async function defaultValue(key: string): Promise<string | undefined> {
    const args = ['query', `HKEY_CLASSES_ROOT\\${key}`, '/ve']
    const { code, stdout } = await run(system32('reg.exe', env), args, REGISTRY_TIMEOUT_MS)
    return code === 0 ? /REG_(?:EXPAND_)?SZ[ \t]+(.*)/.exec(stdout)?.[1]?.trim() : undefined
  }

  const type = await defaultValue(extension)
  const value = type && (await defaultValue(`${type}\\DefaultIcon`))
  if (!value) return null
  const file = expandVariables(value.replace(/,-?\d+$/, '').replace(/^"(.*)"$/, '$1'), env)
  return existsSync(file) ? file : null
}
