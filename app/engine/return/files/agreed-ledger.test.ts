import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import type { DocNode } from '@vantoro/core'
import type { LiveNode } from '../../live/index.ts'
import { AgreedLedger } from './agreed-ledger.ts'
import type { LedgerSources } from './agreed-ledger.ts'
import { filesOf } from './file-slots.ts'
import type { ReturnContext, ReturnModules } from './options.ts'
import { SlotRecords } from './slot-records.ts'

const soundOf = (letter: string) => ({
  sha256: letter.repeat(64),
  name: 'Glass sound.bin',
  size: 1,
})

const props = { className: 'PluginDevice', _pstate: 'glass:gongs:14' }
const live = { id: 'glass', type: 'device', parent: 'track', props } as LiveNode
const [file] = filesOf(live)

/** The ledger of a Live with one plug-in, for which the client shows one file and the relay has confirmed another. */
function ledgerWhere(shown: string, confirmed: string | null, records: object): AgreedLedger {
  const nodeWith = (letter: string | null) => {
    const sound = letter === null ? {} : { pluginState: soundOf(letter) }
    return { get: () => ({ id: 'glass', type: 'device', props: sound }) as unknown as DocNode }
  }
  const ctx = {
    client: { doc: nodeWith(shown), confirmedDoc: nodeWith(confirmed), unconfirmedOps: () => [] },
    folder: { isUnshared: () => false },
    ids: { toDoc: (id: string) => id },
    log: { debug: () => {} },
    shadow: { exceptNotes: () => [live] },
  }
  const sources = { records, kept: { isKept: () => false }, previewValues: () => new Map() }
  return new AgreedLedger(ctx as unknown as ReturnContext, sources as unknown as LedgerSources)
}

test('after a merge, Live is said to hold the file that was read from it only where the session took that', () => {
  const wordsAfter = (taken: string): unknown => {
    const records = { agrees: () => false, applied: () => ({}), notMine: () => false }
    const ledger = ledgerWhere(taken, null, records)
    ledger.noteMerged('glass', file!, { pluginState: soundOf('a') })
    return ledger.asRead().glass?.sound?.word
  }
  deepEqual([wordsAfter('a'), wordsAfter('b')], ['glass:gongs:14', undefined])
})

test('a sound picked a moment ago is a change to the one that the session has, however old the last point is', () => {
  const plugins = {
    appliedOf: () => soundOf('b').sha256,
    appliedWordOf: () => 'glass:bells:14',
    knownOf: () => 'glass:bells:14',
  }
  const records = new SlotRecords({
    plugins,
    soundInDoubt: () => false,
  } as unknown as ReturnModules)
  const ledger = ledgerWhere('b', 'b', records)
  const atLastPoint = { props: { pluginState: soundOf('a') }, word: 'glass:harps:14' }
  ledger.reset(new Map([['glass', new Map([['sound', atLastPoint]])]]))
  deepEqual(ledger.current().glass?.sound, {
    props: { pluginState: soundOf('b') },
    word: 'glass:bells:14',
  })
})
