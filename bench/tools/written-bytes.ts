// How many bytes this process writes into files, by folder.
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { sep } from 'node:path'

type Call = (...args: unknown[]) => unknown

const lengthOf = (data: unknown): number => Buffer.byteLength(data as string | Buffer)

function instead(owner: object, name: string, make: (real: Call) => Call): void {
  const calls = owner as Record<string, Call>
  calls[name] = make(calls[name]!.bind(owner))
}

/** Counts from now on. The function that it returns gives a folder's bytes since it was last asked. */
export function countWritten(): (folder: string) => number {
  const byPath = new Map<string, number>()
  const note = (path: unknown, bytes: number): void =>
    void byPath.set(String(path), (byPath.get(String(path)) ?? 0) + bytes)

  for (const name of ['writeFileSync', 'appendFileSync'])
    instead(fs, name, (real) => (path, data, ...more) => {
      note(path, lengthOf(data))
      return real(path, data, ...more)
    })
  instead(fs.promises, 'writeFile', (real) => (path, data, ...more) => {
    note(path, lengthOf(data))
    return real(path, data, ...more)
  })
  instead(fs.promises, 'copyFile', (real) => async (from, to, ...more) => {
    await real(from, to, ...more)
    note(to, fs.statSync(String(to)).size)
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

  return (folder) => {
    let bytes = 0
    for (const [path, written] of byPath) {
      if (!path.startsWith(folder + sep)) continue
      bytes += written
      byPath.delete(path)
    }
    return bytes
  }
}
