import { deepEqual } from 'node:assert/strict'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { sha256Hex } from '../../live/index.ts'
import { StorageRig, filesIn, sample } from '../storage.testing.ts'
import { removeOwnFiles } from './index.ts'

test('in the share store only what a sound list names, at its size, is own', async (t) => {
  const rig = new StorageRig(t)
  const list = (...rels: string[]): string =>
    JSON.stringify({ v: 1, kind: 'kestrin-share', files: rels.map((rel) => ({ rel, size: 2 })) })
  const [sound, unsound] = [list('a.wav', 'sub\\b.wav'), list('c.wav', '../d.wav')]
  const have = { ktgood: { list: sha256Hex(sound) }, ktevil: { list: sha256Hex(unsound) } }
  const theirs = {
    'shared/ktgood/sub/b.wav': 'edited',
    'shared/ktgood/added.wav': 'ok',
    'shared/ktevil/c.wav': 'ok',
  }
  rig.write(rig.cache, {
    ...theirs,
    '.vantoro-files.json': '{}',
    'render/content/shares.json': JSON.stringify({ v: 1, have }),
    'render/content/shares/ktevil files.json': unsound,
    [sample(sound)]: sound,
    'shared/ktgood/a.wav': 'ok',
    'shared/ktgood/sub/b.wav.0a1b2c.part': 'o',
  })
  mkdirSync(join(rig.cache, 'Ideas'))
  const counted = await removeOwnFiles(rig.cache, 'linux', { dry: true })
  deepEqual([counted.files, counted.left, counted.gone], [6, { files: 3, folders: 1 }, false])
  deepEqual(await removeOwnFiles(rig.cache, 'linux'), counted)
  deepEqual(filesIn(rig.cache), theirs)
})
