// What one of them takes away is gone at the others, and what an older FL can't delete stays there alone.
import { deepEqual, equal } from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { becomes, studioFor } from './studio.ts'

test('a deleted pattern and an emptied sampler are empty at the other', async (t) => {
  const studio = studioFor(t)
  const clap = join(studio.folder, 'Clap.wav')
  writeFileSync(clap, 'clap')
  const ann = await studio.enter('Ann', (fl) => {
    fl.addChannel('Clap')
    fl.set('nt.2.Ann1', [[0, 61]])
    fl.set('pat.2.name', 'Break')
    fl.set('ch.Ann1.sample', [clap, clap])
  })
  const ben = await studio.enter('Ben')
  const sample = () =>
    (ben.fl.get('ch.Ben1.sample') as string[] | undefined)?.[0]?.split('/').at(-1)
  await becomes(sample, 'Clap.wav')
  deepEqual(ben.fl.get('nt.2.Ben1'), [[0, 61]])
  await studio.settle()

  ann.fl.deletePattern(2)
  ann.fl.set('ch.Ann1.sample', ['', ''])
  await becomes(() => ben.fl.get('nt.2.Ben1'), [])
  await becomes(sample, '')
})

test("a guest whose FL can't delete channels keeps his own out of the session", async (t) => {
  const studio = studioFor(t)
  const ann = await studio.enter('Ann', (fl) => fl.addChannel('Kick'))
  const cy = await studio.enter('Cy', (fl) => {
    fl.keepsChannels = true
    fl.addChannel('Old bass', 'Other', 2)
  })
  await studio.settle()
  deepEqual(ann.fl.channels(), ['Kick'])
  equal(cy.fl.channels().includes('Old bass'), true)
})
