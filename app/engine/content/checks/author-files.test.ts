import { equal } from 'node:assert/strict'
import { appendFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { AuthorFileLists } from './author-files.ts'

const manifestOf = (index: number) => ({
  sha256: String(index).padStart(64, '0'),
  name: 'list.json',
  size: 1,
})

/** The units of the session have these manifests. */
function rig(t: TestContext, manifests = [manifestOf(0)]) {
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
    entries: {
      all: () =>
        manifests.map((m) => {
          const pcontent = { v: 1, state: m.sha256, libs: [], dllsMissing: [], silent: false, m }
          return { unit: { state: m, pcontent } }
        }),
    },
  }
  const lists = new AuthorFileLists(
    scope as unknown as ConstructorParameters<typeof AuthorFileLists>[0],
  )
  const filesOf = async (manifest = manifests[0]) => {
    const answer = new Promise<void>((resolve) => (read = resolve))
    if (lists.filesOf(manifest).pending) await answer
    return lists.filesOf(manifest).files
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

test('in a song with many plug-ins each list is read once', async (t) => {
  const manifests = Array.from({ length: 100 }, (_, index) => manifestOf(index))
  const { fetch, filesOf } = rig(t, manifests)
  for (const manifest of [...manifests, ...manifests]) await filesOf(manifest)
  equal(fetch.mock.callCount(), manifests.length)
})
