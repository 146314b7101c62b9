import { deepEqual } from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { test } from 'node:test'
import { gzipSync } from 'node:zlib'
import { noopLogger } from '@vantoro/core'
import { SessionScanner } from './session-scanner.ts'

test('among the notes of a large point, its files and its unsent notes are found', async (t) => {
  const dataDir = mkdtempSync(join(tmpdir(), 'vantoro-scan-'))
  t.after(() => rmSync(dataDir, { recursive: true }))
  const sha256 = 'a'.repeat(64)
  const notes = Array.from({ length: 10_000 }, (_, id) => ({ id, type: 'note', props: {} }))
  const point = {
    doc: { nodes: [...notes, { type: 'clip', props: { file: { sha256 } } }] },
    live: { nodes: [...notes, { type: 'clip', props: { _path: resolve('/a.wav') } }] },
    pending: [{ op: 'create', ...notes[0] }],
  }
  const folder = join(dataDir, 'sessions', 'room')
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'latest.json.gz'), gzipSync(JSON.stringify(point)))
  const later = { type: 'clip', props: { file: { sha256: 'b'.repeat(64) } } }
  const changes = [
    ['doc', [], [['clip', later]]],
    { at: 5, pending: { from: 0, to: 1, ops: [{}] } },
  ]
  const lines = changes.map((line) => `${JSON.stringify(line)}\n`).join('')
  writeFileSync(join(folder, 'latest-changes.jsonl'), `${lines}["doc",`)

  const { sessions } = await new SessionScanner(dataDir, 'linux', noopLogger).scan()
  const { shas, paths, unsent } = sessions.get('room')!
  deepEqual(
    [[...shas.keys()].sort(), [...paths], unsent],
    [[sha256, 'b'.repeat(64)], [resolve('/a.wav')], 2],
  )
})
