// How many bytes this process writes into files, by folder. Load it before anything that writes.
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { sep } from 'node:path'

type Call = (...args: unknown[]) => unknown

const byPath = new Map<string, number>()

const note = (path: unknown, bytes: number): void =>
  void byPath.set(String(path), (byPath.get(String(path)) ?? 0) + bytes)

function instead(owner: object, name: string, make: (real: Call) => Call): void {
  const calls = owner as Record<string, Call>
  calls[name] = make(calls[name]!.bind(owner))
}

const lengthOf = (data: unknown): number => Buffer.byteLength(data as string | Buffer)

for (const name of ['writeFileSync', 'appendFileSync'])
  instead(fs, name, (real) => (path, data, ...more) => {
    note(path, lengthOf(data))
    return real(path, data, ...more)
  })
for (const name of ['copyFile', 'appendFile', 'writeFile'])
  instead(fs.promises, name, (real) => async (path, other, ...more) => {
    const result = await real(path, other, ...more)
    if (name === 'copyFile') note(other, fs.statSync(String(other)).size)
    else note(path, lengthOf(other))
    return result
  })
// What a file has grown by while it was open.
instead(fs.promises, 'open', (real) => async (path, ...more) => {
  const before = fs.statSync(String(path), { throwIfNoEntry: false })?.size ?? 0
  const file = (await real(path, ...more)) as fs.promises.FileHandle
  instead(file, 'close', (close) => async () => {
    note(path, (await file.stat()).size - before)
    return close()
  })
  return file
})
syncBuiltinESMExports()

/** Since the last call. */
export function takeWritten(folder: string): number {
  let bytes = 0
  for (const [path, written] of byPath) {
    if (!path.startsWith(folder + sep)) continue
    bytes += written
    byPath.delete(path)
  }
  return bytes
}
