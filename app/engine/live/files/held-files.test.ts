import assert from 'node:assert/strict'
import { readdirSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { test } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import { failure, intercept } from '../../storage/storage.testing.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { removeWhenFree, renameWithRetry, writeProbe } from './held-files.ts'
import { replaceFile } from './state-file.ts'

test('what a virus scanner holds for two seconds is replaced and removed all the same', async (t) => {
  const folder = temporaryFolder(t)
  const [file, old] = [join(folder, 'state.json'), join(folder, 'old')]
  for (const path of [file, old]) writeFileSync(path, 'old')
  const clock = new ManualClock()
  const free = clock.monotonic() + 2000
  intercept(t, ['rename', 'rm'], () => clock.monotonic() < free && failure('EBUSY'))

  assert.equal(await writeProbe(folder, { clock }), null, 'only a failed write counts')
  await removeWhenFree(old, { clock })
  assert.equal(readdirSync(folder).length, 3)
  await clock.finish(replaceFile(file, 'new', undefined, { clock }))
  assert.equal(await readFile(file, 'utf8'), 'new')
  await clock.runAsync('1 s')
  assert.deepEqual(readdirSync(folder), ['state.json'])

  assert.match(String(await writeProbe(join(folder, 'none'), { clock })), /ENOENT/)
  intercept(t, ['rename'], () => failure('EBUSY'))
  await assert.rejects(clock.finish(renameWithRetry(file, old, { clock })), /EBUSY/)
})
