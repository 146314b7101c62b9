// The installation's own secret: relays recognise it by a token derived from it. It never leaves this
// computer.
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { errorCode, newSecret, pause, systemClock } from '@vantoro/core'
import { PRIVATE_FILE, readStateFile } from '../files/index.ts'
import type { Timed } from '../files/index.ts'
import { configDir } from './data-folder.ts'

const SECRET_FILE = 'installation.key'
const SECRET_RE = /^[\w-]{32,64}$/
const SECRET_BYTES = 32
const REREADS = 10
const REREAD_MS = 20

export async function ensurePeerSecret(
  folder = configDir(),
  { clock = systemClock }: Timed = {},
): Promise<string> {
  const file = join(folder, SECRET_FILE)
  const stored = validSecret(await readStateFile(file, { clock }))
  if (stored) return stored
  await mkdir(folder, { recursive: true })
  const made = newSecret(SECRET_BYTES)
  try {
    await writeFile(file, made + '\n', { mode: PRIVATE_FILE, flag: 'wx' })
    return made
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error
  }
  // Another engine made the file meanwhile and may still be writing it.
  for (let reread = 0; reread < REREADS; reread++) {
    await pause(clock, REREAD_MS)
    const theirs = validSecret(await readStateFile(file, { clock }))
    if (theirs) return theirs
  }
  await writeFile(file, made + '\n', { mode: PRIVATE_FILE })
  return made
}

/** The next session gets a new one. */
export const forgetPeerSecret = (folder: string): Promise<void> =>
  rm(join(folder, SECRET_FILE), { force: true })

function validSecret(text: string | null): string | null {
  const secret = text?.trim() ?? ''
  return SECRET_RE.test(secret) ? secret : null
}
