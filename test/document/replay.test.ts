import assert from 'node:assert/strict'
import { execFile } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { promisify } from 'node:util'
import { parseOp } from '@vantoro/core'
import type { DocOp } from '@vantoro/core'
import { randomOp, randomSong, seededRandom } from '@vantoro/core/testing'
import { temporaryFolder } from '../../app/engine/temporary-folder.testing.ts'

const OPS = 20_000
const BATCH = 100

test('two processes that replay one log hold the same document', async (t) => {
  const random = seededRandom(20)
  const doc = randomSong(random, 500)
  const start = doc.toSnapshot()
  const ops: DocOp[] = []
  while (ops.length < OPS) {
    const op = randomOp(random, doc)
    // A peer sends what its own copy could do with it, and some that it couldn't.
    if (typeof parseOp(op) === 'string') continue
    doc.apply(op)
    ops.push(op)
  }
  const batches = Array.from({ length: OPS / BATCH }, (_, i) =>
    ops.slice(i * BATCH, (i + 1) * BATCH),
  )

  const folder = temporaryFolder(t)
  const file = join(folder, 'log.json')
  writeFileSync(file, JSON.stringify({ start, batches }))
  const program = join(import.meta.dirname, 'replay.ts')
  const replay = async (order: string): Promise<string> => {
    const { stdout } = await promisify(execFile)(process.execPath, [program, file, order])
    return stdout
  }
  const [one, other] = await Promise.all([replay('as written'), replay('shuffled')])
  assert.equal(one, other)
  assert.ok(one.startsWith(`${doc.size} nodes, ${doc.checksum()}, `), one)
})
