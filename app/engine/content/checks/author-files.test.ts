import { equal } from 'node:assert/strict'
import { appendFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { AuthorFileLists } from './author-files.ts'

test("a peer's list of files that is too large is not read", (t) => {
  const path = join(temporaryFolder(t), 'list.json')
  const filesOf = () =>
    new AuthorFileLists({
      samples: { cachedPath: () => path },
      files: undefined,
      loop: undefined as never,
    }).filesOf({ sha256: 'a'.repeat(64), name: 'list.json', size: 1 }).files
  writeFileSync(path, '{"kind":"kestrin-content","libraries":[]}')
  equal(filesOf()?.size, 0)
  appendFileSync(path, ' '.repeat(64 * 2 ** 20))
  equal(filesOf(), null)
})
