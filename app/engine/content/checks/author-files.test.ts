import { equal } from 'node:assert/strict'
import { appendFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { AuthorFileLists } from './author-files.ts'

function rig(t: TestContext) {
  const path = join(temporaryFolder(t), 'list.json')
  writeFileSync(path, '{"kind":"kestrin-content","libraries":[]}')
  const clock = new ManualClock()
  const fetch = t.mock.fn(async () => path)
  let read = (): void => {}
  const scope = {
    ctx: { clock },
    samples: { cachedPath: () => null },
    files: { fetch },
    loop: { schedule: () => read() },
  }
  const lists = new AuthorFileLists(
    scope as unknown as ConstructorParameters<typeof AuthorFileLists>[0],
  )
  const ask = () => lists.filesOf({ sha256: 'a'.repeat(64), name: 'list.json', size: 1 })
  const filesOf = async () => {
    const answer = new Promise<void>((resolve) => (read = resolve))
    if (ask().pending) await answer
    return ask().files
  }
  return { path, clock, fetch, filesOf }
}

test("a peer's list of files that is too large is not read", async (t) => {
  const { path, filesOf } = rig(t)
  appendFileSync(path, ' '.repeat(64 * 2 ** 20))
  equal(await filesOf(), null)
})

test("a peer's list of files that couldn't be had at first is had later", async (t) => {
  const { clock, fetch, filesOf } = rig(t)
  fetch.mock.mockImplementationOnce(() => Promise.reject(new Error('not there yet')))
  equal(await filesOf(), null)
  clock.run('5 min')
  equal((await filesOf())?.size, 0)
})
