import assert from 'node:assert/strict'
import { readFileSync, readdirSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { test } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import { thisComputer } from '../live/index.ts'
import { temporaryFolder } from '../temporary-folder.testing.ts'
import { backupSet, setBackupDir } from './backups.ts'

test('the newest ten originals are kept, apart from the merges', async (t) => {
  const dataDir = temporaryFolder(t)
  const computer = thisComputer({ dataDir, clock: new ManualClock() })
  const path = join(dataDir, 'Séb: Mix (2).als')
  writeFileSync(path, 'the Set')
  const copies = [await backupSet(path, {}, computer)]
  for (let i = 0; i < 11; i++) copies.push(await backupSet(path, { original: true }, computer))
  assert.match(basename(dirname(copies[0]!)), /^S_b_ Mix \(2\)-[0-9a-f]{8}$/)
  assert.equal(basename(copies[2]!), '2026-01-01T00-00-00-000Z-001 original.als')
  assert.deepEqual(
    readdirSync(dirname(copies[0]!)).sort(),
    copies.toSpliced(1, 1).map((copy) => basename(copy)),
  )
  assert.equal(readFileSync(copies[0]!, 'utf8'), 'the Set')
})

test("letter case makes another Set only where the system's files know it", () => {
  const shareFolder = (platform: NodeJS.Platform): boolean =>
    setBackupDir('/Music/a.als', '/b', { platform }) ===
    setBackupDir('/music/a.als', '/b', { platform })
  assert.deepEqual((['darwin', 'win32', 'linux'] as const).map(shareFolder), [true, true, false])
})
