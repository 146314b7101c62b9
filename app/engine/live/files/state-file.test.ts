import assert from 'node:assert/strict'
import { mkdir, mkdtemp, readFile, readdir, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { noopLogger } from '@vantoro/core'
import { ManualClock, eventually } from '@vantoro/core/testing'
import { FolderMemo, folderReachableSync } from './folder-memo.ts'
import { removeShareCopy } from './share-copy.ts'
import { readJson, readStateFile, replaceFile, samePath, writeJsonAtomic } from './state-file.ts'

const folder = await mkdtemp(join(tmpdir(), 'vantoro-'))
after(() => rm(folder, { recursive: true }))
const failing = (code: string) => Object.assign(new Error(code), { code })

test('a file is replaced atomically', async () => {
  const file = join(folder, 'deep', 'state.json')
  await writeJsonAtomic(file, { a: 1 })
  assert.equal(await readFile(file, 'utf8'), '{\n  "a": 1\n}\n')
  assert.equal(await replaceFile(file, 'new', () => false), false)
  await assert.rejects(replaceFile(file, 'new', () => Promise.reject(failing('gone'))))
  assert.deepEqual(await readJson(file), { a: 1 })
  assert.deepEqual(await readdir(join(folder, 'deep')), ['state.json'])
  await writeFile(file, '\ufeff{"b":2}')
  assert.deepEqual(await readJson(file), { b: 2 })
})

test('a state file that stays locked never counts as missing', async () => {
  const read = () => Promise.reject(failing('EBUSY'))
  const clock = new ManualClock()
  await assert.rejects(clock.finish(readStateFile('x', { read, clock })), /EBUSY/)
  assert.equal(await readStateFile(join(folder, 'none')), null)
})

test('paths are compared as their system does', () => {
  assert.equal(samePath('/Sets/a.als', '/sets/x/../A.als', 'darwin'), true)
  assert.equal(samePath('/Volumes/Müll/a.als', '/Volumes/Mu\u0308ll/a.als', 'darwin'), true)
  assert.equal(samePath('/Sets/a.als', '/sets/a.als', 'linux'), false)
  assert.equal(samePath('C:\\Sets\\a.als', 'c:/sets/A.als', 'win32'), true)
})

test('an index in an unreachable folder is undefined; a missing one in a reachable folder is null', async () => {
  const clock = new ManualClock()
  const memo = new FolderMemo(clock)
  const file = join(folder, 'index.json')
  assert.equal(memo.readIndexSync(file, true), null)

  let [out, looks] = [true, 0]
  const forget = memo.knowFolder({
    out: (path) => (looks++, path.startsWith(folder) ? out : undefined),
  })
  await writeFile(file, 'text')
  assert.equal(memo.readIndexSync(file, true), undefined)
  out = false
  clock.run('1 h')
  looks = 0
  assert.deepEqual(
    [memo.readIndexSync(file, true), looks],
    [undefined, 0],
    'until the watcher speaks',
  )
  memo.folderChanged()
  assert.equal(memo.readIndexSync(file, true), 'text')
  out = true
  assert.throws(() => memo.assertFolderKnownIn(folder, true), { code: 'EPLACEGONE' })
  forget()

  // A folder in the file's place can't be read: as if something held the file.
  const odd = join(folder, 'odd')
  await mkdir(odd)
  assert.equal(memo.readIndexSync(odd, true), undefined)
})

test("a folder behind a link to a lost drive is unreachable, one that doesn't exist yet is not", async () => {
  await symlink(join(folder, 'lost'), join(folder, 'link'), 'junction')
  assert.equal(folderReachableSync(join(folder, 'link', 'cache')), false)
  assert.equal(folderReachableSync(join(folder, 'not', 'made')), true)
})

test("a shared file's copy that can't be removed is logged and left to the cleanup", async (t) => {
  const said: string[] = []
  const log = (line: string): void => void said.push(line)
  const copy = join(folder, 'copy')
  await mkdir(join(copy, 'inside'), { recursive: true })
  removeShareCopy(copy, { ...noopLogger, info: log, warn: log }, new FolderMemo())
  assert.equal((await readdir(folder)).includes('copy'), false)
  removeShareCopy('no\0path', { ...noopLogger, info: log, warn: log }, new FolderMemo())
  await eventually(t, () => said.length === 2)
  assert.match(said[1]!, /its writer's sweep takes it later/)
})
