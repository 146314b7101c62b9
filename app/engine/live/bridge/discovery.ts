// The file in which the Remote Script says where it listens.
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isPlainObject, textsOf } from '@vantoro/core'
import { homeFolder } from '../settings/index.ts'

export interface Endpoint {
  port: number
  token: string
  host?: string
}

export interface Discovery extends Endpoint {
  features?: string[]
  /** The process of the Live that the script runs in, and that Live's version. */
  pid?: number
  live?: string
  [field: string]: unknown
}

export const defaultDiscoveryFile = (homeDir?: string): string =>
  join(homeFolder(homeDir), 'bridge.json')

/** The whole record, or null when no script listens. */
export async function readDiscovery(file = defaultDiscoveryFile()): Promise<Discovery | null> {
  try {
    const found: unknown = JSON.parse(await readFile(file, 'utf8'))
    if (!isPlainObject(found)) return null
    const { port, token, host, features, pid, live, ...rest } = found
    if (typeof port !== 'number' || typeof token !== 'string') return null
    return {
      ...rest,
      port,
      token,
      ...(typeof host === 'string' && { host }),
      ...(Array.isArray(features) && { features: textsOf(features) }),
      ...(typeof pid === 'number' && { pid }),
      ...(typeof live === 'string' && { live }),
    }
  } catch {
    return null
  }
}
