// A collaborator's largest batch is summarised while music plays.
import { Doc, summarizeChanges } from '@vantoro/core'
import type { DocChange, DocOp } from '@vantoro/core'
import { amount, fastest, report } from './tools/index.ts'

const COUNT = 5000
const clip = { kind: 'midi', view: 'arrangement', length: 1 }
const each = (op: (i: number) => DocOp): DocOp[] => Array.from({ length: COUNT }, (_, i) => op(i))

/**
 * The fader goes from 0 to 4999/5000 = 0.9998 in equal steps, so each op after the first sets a
 * new value.
 */
const BATCHES: Record<string, DocOp[]> = {
  'turns of one fader': each((i) => ({ op: 'set', id: 't001', props: { volume: i / COUNT } })),
  'new notes': each((i) => {
    // Each note starts where the one before it ends: note 0 fills 0 to 1, note 1 fills 1 to 2.
    const props = { pitch: 60, start: i, duration: 1 }
    return { op: 'create', id: `note${i}`, type: 'note', parent: 'c001', props }
  }),
  'new clips, each with a name': each((i) => {
    const props = { ...clip, start: i, name: `Clip ${i}` }
    return { op: 'create', id: `clip${i}`, type: 'clip', parent: 't001', props }
  }),
}

/**
 * The batches refer to t001 and c001, so both have to be created before the loop. The batches
 * share this document, and each finds what the earlier ones left in it.
 */
const doc = Doc.empty()
const track = { kind: 'midi', name: 'Bass' }
doc.apply({ op: 'create', id: 't001', type: 'track', parent: 'song', order: 'a0', props: track })
const props = { ...clip, start: 0 }
doc.apply({ op: 'create', id: 'c001', type: 'clip', parent: 't001', props })
for (const [what, ops] of Object.entries(BATCHES)) {
  // An op that wasn't applied adds no changes to what is summarised.
  const changes = ops.flatMap((op): DocChange[] => {
    const result = doc.apply(op)
    return result.status === 'applied' ? result.changes : []
  })
  const lines = summarizeChanges(doc, changes).length
  // Both timings work on the same changes, which makes the time of JSON.stringify a yardstick for
  // the summary.
  const told = fastest(10, () => summarizeChanges(doc, changes))
  const written = fastest(10, () => JSON.stringify(changes))
  report(`${COUNT} ${what}, as ${lines} lines`, told, 'ms', {
    beside: `JSON.stringify: ${amount(written)}`,
  })
}
