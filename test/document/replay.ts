// Replays a log of operations from a file and prints what the document has become.
import { readFileSync } from 'node:fs'
import { Doc, canonicalJson, fnv1a64, parseOps } from '@vantoro/core'
import type { DocSnapshot } from '@vantoro/core'
import { expectConsistent, seededRandom } from '@vantoro/core/testing'

export interface ReplayLog {
  start: DocSnapshot
  batches: unknown[]
}

const [file, order] = process.argv.slice(2)
const { start, batches } = JSON.parse(readFileSync(file!, 'utf8')) as ReplayLog
if (order === 'shuffled') start.nodes = seededRandom(1).shuffle(start.nodes)

const doc = Doc.fromSnapshot(start)
for (const batch of batches) {
  const ops = parseOps(batch)
  if (typeof ops === 'string') throw new Error(ops)
  for (const op of ops) doc.apply(op)
}
expectConsistent(doc)
const nodes = doc.all().sort((a, b) => (a.id < b.id ? -1 : 1))
console.log(`${doc.size} nodes, ${doc.checksum()}, ${fnv1a64(canonicalJson(nodes))}`)
