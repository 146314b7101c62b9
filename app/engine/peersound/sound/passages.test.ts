import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { parsePassageSuffix } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import type { LiveClipRenders } from '../../render/index.ts'
import { passagesOf, storedPassages } from './passages.ts'

test('a passage stays where the clip has it, wherever a collaborator says it is', () => {
  const file = { sha256: 'a'.repeat(64), name: 'pas.wav', size: 1, sig: 'made', tempo: 120 }
  const places = [
    { at: 0, len: 8 },
    { at: 1e15, len: 8 },
    { at: 16, len: 1e7 },
    { at: 24, len: 8 },
  ]
  const stored = places.map((place, k) => [`pas@dev1.${k}`, { ...file, ...place }])
  const clip = { props: { view: 'arrangement', ...Object.fromEntries(stored) } }
  const playback = { mode: 'once', length: 25, notes: [] }
  const one = { clip, playback } as unknown as LiveClipRenders
  const step = { index: 0, deviceId: 'dev1', sig: 'made', current: undefined }
  deepEqual(
    [...storedPassages(one, step).values()].map(({ at, len }) => [at, len]),
    [
      [0, 8],
      [8, 8],
      [16, 9],
    ],
  )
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
