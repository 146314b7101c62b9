import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { Doc } from '@vantoro/core'
import { previewsApart } from './previews-apart.ts'

test("an edit over one's version of a conflict stays one when the app ended before it noted the decision", () => {
  const withVolume = (volume: number): Doc => {
    const doc = Doc.empty()
    doc.apply({ op: 'set', id: 'master', props: { volume } })
    return doc
  }
  const editedWhen = (current: boolean): string[] => {
    const preview = {
      ops: [{ op: 'set', id: 'master', props: { volume: 0.25 } } as const],
      atPoint: true,
      current,
      recorded: true,
    }
    const [point, base, mine, session] = [0.5, 0.25, 0.75, 0.75].map(withVolume) as Doc[]
    const docs = { point: point!, base: base!, mine: mine!, session: session! }
    return previewsApart(docs, new Map([['conflict', preview]]), () => true)
  }
  // Live also shows the session's value once the person has switched to it.
  deepEqual([editedWhen(true), editedWhen(false)], [['conflict'], []])
})
