import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Doc, DocNode } from '@vantoro/core'
import type { LiveNode } from '../../live/index.ts'
import { fileToShare, missingFiles } from './index.ts'

const live = (id: string, props: LiveNode['props'], type = 'clip'): LiveNode => ({
  id,
  type,
  parent: null,
  props,
})

test('a clip or device shares the file that it plays, once it is recorded', () => {
  const take = { _path: '/take.wav' }
  const cases: [LiveNode, object | undefined, string | null][] = [
    [live('1', take), undefined, '/take.wav'],
    [live('1', take, 'device'), { _path: 1 }, '/take.wav'],
    [live('1', take, 'device'), { name: 1 }, null],
    [live('1', { ...take, _recording: true }), undefined, null],
    [live('1', { ...take, _recording: false }), { _recording: 1 }, '/take.wav'],
    [live('1', { _path: '' }), undefined, null],
    [live('1', take, 'track'), undefined, null],
  ]
  for (const [node, changed, path] of cases) assert.equal(fileToShare(node, changed), path)

  const nodes = new Map<string, Partial<DocNode>>([
    ['named', { props: { file: { sha256: 'a'.repeat(64), name: 'x', size: 1 } } }],
    ['unnamed', { props: { file: null } }],
  ])
  const doc: Pick<Doc, 'get'> = {
    get: (id) => (nodes.has(id) ? ({ id, type: 'clip', ...nodes.get(id) } as DocNode) : undefined),
  }
  const clips = ['named', 'unnamed', 'unknown', 'unpaired'].map((id) => live(id, take))
  const docIdOf = ({ id }: LiveNode): string | null => (id === 'unpaired' ? null : id)
  assert.deepEqual(missingFiles(clips, doc, docIdOf), [['unnamed', '/take.wav']])
})
