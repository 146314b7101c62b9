// The small file by which others find this Live.
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { replaceFile } from '../file/replace-file.ts'
import type { Live } from '../live.ts'

/** The Live that the script is for. */
const SUPPORTED = 12

/** Returns the function that removes the file, unless another Live has replaced it since. */
export function writeDiscovery(path: string, { pid, env, rig, endpoint }: Live): () => void {
  mkdirSync(dirname(path), { recursive: true })
  const major = Number(rig.version.split('.')[0])
  if (major !== SUPPORTED) {
    // In another Live the script says only that it doesn't work here.
    const refused = join(env.KESTRIN_HOME ?? dirname(path), 'live-refused.json')
    writeFileSync(refused, JSON.stringify({ version: rig.version, major, pid }))
    return () => rmSync(refused, { force: true })
  }
  const record = { ...endpoint, host: '127.0.0.1', features: ['observers'], pid, live: rig.version }
  const part = `${path}.${pid}.tmp`
  writeFileSync(part, JSON.stringify(record), { mode: 0o600 })
  replaceFile(part, path)
  return () => {
    try {
      const there = JSON.parse(readFileSync(path, 'utf8')) as { token?: unknown }
      if (there.token === endpoint.token) rmSync(path)
    } catch {
      // Somebody else took it away.
    }
  }
}
