import { equal } from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { temporaryFolder } from '../temporary-folder.testing.ts'
import { readCopy } from './copies.ts'

test("a collaborator's copy has nobody look for a file on a server", async (t) => {
  const path = join(temporaryFolder(t), 'copy.xml')
  writeFileSync(path, '<Ableton><Path Value="//evil/s/Kick.wav" /></Ableton>')
  equal(await readCopy(path), '<Ableton><Path Value="Kick.wav" /></Ableton>')
})
