import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import type { DocNode } from '@vantoro/core'
import type { LiveNode } from '../../live/index.ts'
import { AgreedLedger } from './agreed-ledger.ts'
import type { LedgerSources } from './agreed-ledger.ts'
import { filesOf } from './file-slots.ts'
import type { ReturnContext } from './options.ts'

const soundOf = (letter: string) => ({
  sha256: letter.repeat(64),
  name: 'Glass sound.bin',
  size: 1,
})

test('after a merge, Live is said to hold the file that was read from it only where the session took that', () => {
  const props = { className: 'PluginDevice', _pstate: 'glass:gongs:14' }
  const live = { id: 'glass', type: 'device', parent: 'track', props } as LiveNode
  const [file] = filesOf(live)
  const wordsAfter = (taken: string): unknown => {
    const node = { id: 'glass', type: 'device', props: { pluginState: soundOf(taken) } }
    const doc = { get: () => node as unknown as DocNode }
    const confirmedDoc = { get: () => ({ ...node, props: {} }) }
    const ctx = {
      client: { doc, confirmedDoc, unconfirmedOps: () => [] },
      folder: { isUnshared: () => false },
      ids: { toDoc: (id: string) => id },
      log: { debug: () => {} },
      shadow: { exceptNotes: () => [live] },
    }
    const sources = {
      records: { agrees: () => false, applied: () => ({}), notMine: () => false },
      kept: { isKept: () => false },
      previewValues: () => new Map(),
    }
    const ledger = new AgreedLedger(
      ctx as unknown as ReturnContext,
      sources as unknown as LedgerSources,
    )
    ledger.noteMerged('glass', file!, { pluginState: soundOf('a') })
    return ledger.asRead().glass?.sound?.word
  }
  deepEqual([wordsAfter('a'), wordsAfter('b')], ['glass:gongs:14', undefined])
})
