import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { noopLogger } from '@vantoro/core'
import { thisComputer } from '../../live/index.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { ProjectCopies } from './project-copies.ts'

const [A, B] = ['a'.repeat(64), 'b'.repeat(64)]

test('the index of copies survives an unreachable folder and other writers', async (t) => {
  const home = temporaryFolder(t)
  const project = join(home, 'Song Project')
  const copy = (name: string, folder = 'Vantoro'): string => {
    const path = join(project, 'Samples', 'Imported', folder, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, name)
    return path
  }
  const [cache, old, kick, snare] = [
    join(home, 'cache'),
    copy('old.wav', 'Kestrin'),
    copy('kick.wav'),
    copy('snare.wav'),
  ]
  const index = join(cache, 'copies.json')
  const stored = (): unknown => JSON.parse(readFileSync(index, 'utf8')).copies
  mkdirSync(cache)
  const odd = { [A]: [old, 5], [B]: 'text', constructor: ['/x'] }
  writeFileSync(index, JSON.stringify({ copies: odd }))

  let out = true
  const computer = thisComputer()
  computer.folders.knowFolder({ out: (path) => (path.startsWith(cache) ? out : undefined) })
  const copies = new ProjectCopies(cache, noopLogger, computer)
  await copies.add(A, kick)
  assert.deepEqual([copies.of(A), copies.contentOf(old)], [[kick], null])
  out = false
  computer.folders.folderChanged()
  assert.deepEqual(copies.of(A, project), [old, kick])
  assert.deepEqual(copies.of(A, home), [])

  // What a path held before doesn't count any more, nor does a copy that is gone.
  rmSync(old)
  await Promise.all([copies.add(B, kick), copies.add(A, snare)])
  assert.deepEqual([copies.contentOf(kick), copies.contentOf(snare)], [B, A])
  assert.deepEqual(stored(), { [A]: [snare], [B]: [kick] })

  // A session that was left ends its copies while the next one begins.
  const next = new ProjectCopies(cache, noopLogger, computer)
  const [hat, clap] = [copy('hat.wav'), copy('clap.wav')]
  assert.equal(next.contentOf(kick), B)
  await copies.add(B, hat)
  await next.add(A, clap)
  assert.deepEqual(stored(), { [A]: [snare, clap], [B]: [hat, kick] })

  writeFileSync(index, '{"copies": broken')
  assert.deepEqual(new ProjectCopies(cache, noopLogger, computer).of(A), [])
})
