// The script files that Live has loaded, told apart by their content. This Live runs whatever the app
// ships, so nobody takes its script for an older one.
import { createHash } from 'node:crypto'
import { readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Message } from './client.ts'

const OWN_FOLDER = join(import.meta.dirname, '..', 'remote-script', 'Kestrin')
const RELEASE = 'release.py'
const NATIVE = /^KestrinNative(?:-.*)?\.(?:dll|dylib)$/

export function scriptFiles(folder = OWN_FOLDER): Message {
  const python = createHash('sha256')
  const bin: Record<string, string> = {}
  const files: Message = { bin, dir: folder }
  for (const name of readdirSync(folder).toSorted()) {
    if (!name.endsWith('.py') && !NATIVE.test(name)) continue
    const bytes = readFileSync(join(folder, name))
    const own = (): string => createHash('sha256').update(bytes).digest('hex')
    if (name === RELEASE) files.release = own()
    else if (name.endsWith('.py')) python.update(name).update('\0').update(bytes).update('\0')
    else bin[name] = own()
  }
  return { ...files, py: python.digest('hex') }
}
