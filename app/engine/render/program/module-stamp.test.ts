/*
 * Builds each of two bundle layouts in a temporary folder and checks that the stamp is empty
 * before the binary exists and differs once it has grown.
 */
import { equal, notEqual } from 'node:assert/strict'
import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { moduleStamp } from './module-stamp.ts'

test('the stamp of a plug-in changes with the binary in its folder, on each system', (t) => {
  const folder = temporaryFolder(t)
  for (const binary of ['x86_64-win/Nova.vst3', 'MacOS/Nova']) {
    const module = join(folder, dirname(binary), 'Nova.vst3')
    const path = join(module, 'Contents', binary)
    equal(moduleStamp(module), '')
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, 'old')
    const before = moduleStamp(module)
    // Appending changes the size, so the stamps differ even if both writes fall in the same
    // millisecond.
    appendFileSync(path, ' and new')
    notEqual(moduleStamp(module), before)
  }
})
