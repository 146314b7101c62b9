// Live's Max saves a patch over the file it was loaded from, so a shared patch is loaded from a copy,
// and a copy that was edited is never handed out as the session's patch again.
import { mkdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { parseJson, valuesEqual } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import { putFileAtomicSync } from '../../../live/index.ts'
import { fileStem } from '../../../sets/index.ts'
import { fileStats } from '../disk.ts'

const PATCH_COPIES = 20
const PATCH_MARK = 'kestrin-copy.json'

/** An unchanged copy of `source` under `folder`; when all places hold edited ones, `source` itself. */
export function patchFile(folder: string, { sha256, name }: FileRef, source: string): string {
  const fileName = `${fileStem(name.replace(/\.amxd$/i, ''))}.amxd`
  for (let n = 1; n <= PATCH_COPIES; n++) {
    const place = join(folder, sha256.slice(0, 16) + (n === 1 ? '' : `-${n}`))
    const path = join(place, fileName)
    const mark = join(place, PATCH_MARK)
    const stamp = (): object => {
      const { size, mtimeMs } = statSync(path)
      return { sha256, size, mtimeMs }
    }
    if (!fileStats(path)) {
      mkdirSync(place, { recursive: true })
      putFileAtomicSync(path, { from: source })
      putFileAtomicSync(mark, { data: JSON.stringify(stamp()) })
      return path
    }
    if (fileStats(mark) && valuesEqual(parseJson(readFileSync(mark, 'utf8')), stamp())) return path
  }
  return source
}
