import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { summarizeChanges } from '@vantoro/core'
import type { DocChange, DocOp } from '@vantoro/core'
import { SAMPLE_EDITS } from '../../packages/core/src/words/sample-edits.testing.ts'
import { world } from '../world/index.ts'

test('what someone did reads the same word for word on another computer', () => {
  // A Set keeps its last scene and track, which the evening would delete.
  const song: DocOp[] = [
    { op: 'create', id: 's999', type: 'scene', parent: 'song', order: 'a9', props: {} },
    {
      op: 'create',
      id: 't999',
      type: 'track',
      parent: 'song',
      order: 'a9',
      props: { kind: 'audio' },
    },
  ]
  const { ann, ben, clock, close } = world({ song })
  const heard: DocChange[] = []
  ben.on('change', (change) => {
    if (change.origin === 'remote') heard.push(...change.changes)
  })
  for (const [lines, ...ops] of SAMPLE_EDITS) {
    ann.submit(ops)
    clock.run('1 s')
    deepEqual(
      summarizeChanges(ben.doc, heard.splice(0)).map(({ text }) => text),
      lines,
    )
  }
  close()
})
