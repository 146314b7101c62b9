// With SLOW_DRIVE, each synchronous look at a file whose path contains that takes as long as on a network
// drive. Imported before anything that looks.
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'

const LOOK_MS = 1
const drive = process.env.SLOW_DRIVE
const calls = fs as unknown as Record<string, (...args: unknown[]) => unknown>

for (const name of [
  'statSync',
  'lstatSync',
  'existsSync',
  'readdirSync',
  'readFileSync',
  'openSync',
]) {
  const look = calls[name]!
  if (drive === undefined) break
  calls[name] = (...args) => {
    const end = String(args[0]).includes(drive) ? performance.now() + LOOK_MS : 0
    while (performance.now() < end);
    return look(...args)
  }
}
syncBuiltinESMExports()
