// A state's file as the render program needs it, and the signature by which states are compared.
import { subtle } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readdir, rm, stat, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import { crc32 } from 'node:zlib'
import { SHA256_RE } from '@vantoro/core'
import { pluginIdOfValue, stateValue } from '../../context/index.ts'
import { readWhenFree, replaceFile } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { componentOf } from '../../return/index.ts'

const KEEP_STATES = 32
const MAGIC = 'KTV3'
const HEADER_BYTES = 16

/**
 * A copy in `<dir>/states`, where no cleanup of the file cache takes it from a running instance.
 * Null when the file can't be read, isn't the one that `sha256` names, or can't be copied.
 */
export async function keepState(
  path: string,
  sha256: string,
  dir: string,
  { clock }: Pick<Computer, 'clock'>,
): Promise<string | null> {
  if (!SHA256_RE.test(sha256)) return null
  const folder = join(dir, 'states')
  const kept = join(folder, `${sha256}.bin`)
  const touch = () => utimes(kept, clock.now() / 1000, clock.now() / 1000).catch(() => {})
  if (existsSync(kept)) {
    await touch()
    return kept
  }
  const bytes = await readWhenFree(path, { clock }).catch(() => null)
  if (!bytes || Buffer.from(await subtle.digest('SHA-256', bytes)).toString('hex') !== sha256) {
    return null
  }
  try {
    await replaceFile(kept, bytes, undefined, { clock })
    await prune(folder, kept)
  } catch {
    // Another writer may have finished it, or only the pruning failed.
  }
  return existsSync(kept) ? kept : null
}

async function prune(folder: string, newest: string): Promise<void> {
  const others = (await readdir(folder))
    .map((name) => join(folder, name))
    .filter((path) => path.endsWith('.bin') && path !== newest)
  const dated = await Promise.all(
    others.map(async (path) => ({ path, at: (await stat(path)).mtimeMs })),
  )
  for (const { path } of dated.sort((a, b) => b.at - a.at).slice(KEEP_STATES - 1)) {
    await rm(path, { force: true })
  }
}

/** The state's file, or for a bare VST3 state a container of it in `dir`. Throws when that can't be written. */
export async function asContainerFile(path: string, format: string, dir: string): Promise<string> {
  if (format !== 'vst3') return path
  // The render program reports a file that can't be read.
  const bytes = await readWhenFree(path).catch(() => null)
  if (!bytes || (bytes.length >= HEADER_BYTES && bytes.toString('latin1', 0, 4) === MAGIC)) {
    return path
  }
  const header = Buffer.alloc(HEADER_BYTES)
  header.write(MAGIC, 'latin1')
  header.writeUInt32LE(1, 4)
  header.writeUInt32LE(bytes.length, 8)
  const wrapped = join(dir, `wrapped-${crc32(bytes).toString(16)}-${bytes.length}.bin`)
  await replaceFile(wrapped, Buffer.concat([header, bytes]))
  return wrapped
}

/** A device's `pluginSig`. Of a container only the component's part counts. */
export function stateSig(uid: string, data: Buffer): string {
  const counted = componentOf(data)
  return stateValue(uid, crc32(counted), counted.length)
}

/** The plug-in's id as its signature has it. */
export function uidOf(sig: unknown, pluginId: unknown): string {
  if (typeof sig === 'string' && sig.split(':').length >= 3) return pluginIdOfValue(sig)
  return typeof pluginId === 'string' ? pluginId : ''
}
