import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { parsePassageSuffix } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import type { LiveClipRenders } from '../../render/index.ts'
import { passagesOf, storedPassages } from './passages.ts'

test('a passage that a collaborator puts beyond any song is none, and no engine looks for its place', () => {
  const file = { sha256: 'a'.repeat(64), name: 'pas.wav', size: 1, sig: 'made' }
  const places = [{}, { at: 1e15 }, { at: -1e15 }, { len: 1e15 }, { at: 1_576_800 }]
  const props = Object.fromEntries(
    places.map((place, k) => [`pas@dev1.${k}`, { ...file, at: 0, len: 8, tempo: 120, ...place }]),
  )
  const one = { clip: { props } } as unknown as LiveClipRenders
  const step = { index: 0, deviceId: 'dev1', sig: 'made', current: undefined }
  deepEqual([...storedPassages(one, step).keys()], [0, 4])
})

test('a clip has passages for its whole length, but no more than the session has keys for', () => {
  const clip = { props: { view: 'arrangement' } } as unknown as DocNode
  const passages = (length: number) => passagesOf(clip, { mode: 'once', length, notes: [] })
  deepEqual(
    passages(25).map(({ at, len, last }) => [at, len, last]),
    [
      [0, 8, false],
      [8, 8, false],
      [16, 9, true],
    ],
  )
  const k = passages(1_576_800).length
  deepEqual(
    [parsePassageSuffix(`dev1.${k - 1}`)?.k, parsePassageSuffix(`dev1.${k}`)],
    [k - 1, null],
  )
})
