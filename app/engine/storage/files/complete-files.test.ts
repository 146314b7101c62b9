import assert from 'node:assert/strict'
import { test } from 'node:test'
import { wavLength } from './complete-files.ts'

interface Parts {
  /** What the header says; the truth unless given. */
  length?: number
  chunks?: [id: string, bytes: number][]
  /** Padding after the audio data. */
  slack?: number
  form?: string
}

function wav({
  length,
  chunks = [
    ['fmt ', 16],
    ['data', 7],
  ],
  slack = 0,
  form = 'WAVE',
}: Parts) {
  const parts = chunks.map(([id, bytes]) => {
    const chunk = Buffer.alloc(8 + bytes + (bytes % 2))
    chunk.write(id)
    chunk.writeUInt32LE(bytes, 4)
    return chunk
  })
  const header = Buffer.from(`RIFF    ${form}`)
  const whole = Buffer.concat([header, ...parts])
  header.writeUInt32LE(length ?? whole.length - 8, 4)
  return Buffer.concat([header, ...parts, Buffer.alloc(slack)])
}

test('a WAV file is complete when its chunks fill the length that it names', async () => {
  const many: [string, number][] = Array.from({ length: 10_000 }, () => ['junk', 0])
  const cases: [string, Buffer, number | null][] = [
    ['complete', wav({}), 52],
    ['with room behind it', wav({ slack: 1000 }), 52],
    ['still being recorded', wav({ length: 0xffffffff }), null],
    ['longer than the file', wav({ length: 100 }), null],
    ['ends within a chunk', wav({ length: 40, slack: 10 }), null],
    ['a chunk beyond the end', wav({ length: 42, slack: 10 }), null],
    ['no sound', wav({ chunks: [['fmt ', 30]] }), null],
    ['something else', wav({ form: 'AVI ' }), null],
    ['nearly nothing', Buffer.from('RIFF'), null],
    ['as many chunks as may be', wav({ chunks: [...many.slice(1), ['data', 0]] }), 80_012],
    ['endless chunks', wav({ chunks: [...many, ['data', 0]] }), null],
  ]
  for (const [what, file, length] of cases) {
    const read = async (at: number, bytes: number): Promise<Buffer> => file.subarray(at, at + bytes)
    assert.equal(await wavLength(file.length, read), length, what)
  }
})
