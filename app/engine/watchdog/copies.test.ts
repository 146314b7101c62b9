import { equal } from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { temporaryFolder } from '../temporary-folder.testing.ts'
import { readCopy } from './copies.ts'

const copy = (path: string): string =>
  `<Ableton MajorVersion="5" MinorVersion="12.0_12120"><Path Value="${path}" /></Ableton>`

test("a collaborator's copy has nobody look for a file on a server", async (t) => {
  const path = join(temporaryFolder(t), 'copy.xml')
  writeFileSync(path, copy('//evil/s/Kick.wav'))
  equal(await readCopy(path), copy('Kick.wav'))
})
