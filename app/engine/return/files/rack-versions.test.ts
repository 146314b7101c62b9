import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import type { Props } from '@vantoro/core'
import type { LiveNode } from '../../live/index.ts'
import { slotOf } from './file-slots.ts'
import { RackVersions } from './rack-versions.ts'

test("the person's version of a rack names the plug-ins whose sounds the session has cleared", () => {
  const sound = { 'np:aaaaaa:0.0:s': { sha256: 'a'.repeat(64), name: 'Glass sound.bin', size: 1 } }
  const labels = { 'np:aaaaaa:0.0:k': 'instrument', 'np:aaaaaa:0.0:n': 'Glass' }
  const inner = { name: 'Glass', i: 'object', v: 'glass:bells:14', k: 'instrument' }
  const props = { className: 'InstrumentGroupDevice', _nsig: 'aaaaaa', _digest: 'new' }
  const live = {
    id: 'rack',
    type: 'device',
    parent: 'track',
    props: { ...props, _np: { '0.0': inner } },
  } as LiveNode
  const mine = new Map<string, Props>([['rack', { ...sound }]])
  const session = { 'np:aaaaaa:0.0:k': null, 'np:aaaaaa:0.0:n': null }
  const client = { confirmedDoc: { get: () => ({ props: session }) }, wroteBefore: () => false }
  const versions = new RackVersions({ mine, base: new Map() }, client as never)
  versions.noteNew({ file: slotOf(live, 'preset')!, live, docId: 'rack', against: {} })
  versions.join()
  deepEqual(mine.get('rack'), { ...sound, ...labels })
})
