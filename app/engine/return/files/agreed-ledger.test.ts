import { deepEqual, equal } from 'node:assert/strict'
import { test } from 'node:test'
import type { DocNode, Props } from '@vantoro/core'
import type { LiveNode } from '../../live/index.ts'
import { NOT_KNOWN } from '../merge-base.ts'
import { AgreedLedger, agreedMerged, replacedSince } from './agreed-ledger.ts'
import type { LedgerSources } from './agreed-ledger.ts'
import { filesOf, slotKey } from './file-slots.ts'
import type { ReturnContext, ReturnModules } from './options.ts'
import { SlotRecords } from './slot-records.ts'

const soundOf = (letter: string) => ({
  sha256: letter.repeat(64),
  name: 'Glass sound.bin',
  size: 1,
})

const deviceIn = (props: Props): LiveNode => ({
  id: 'device',
  type: 'device',
  parent: 'track',
  props,
})
const glass = deviceIn({ className: 'PluginDevice', _pstate: 'glass:gongs:14' })

/**
 * The ledger of a Live with one device, for which the client shows one file and the relay has confirmed another.
 * `version`: what it has of the device in an open conflict.
 */
function ledgerWhere(
  live: LiveNode,
  shown: Props,
  confirmed: Props,
  records: object,
  version: Props = {},
) {
  const nodeWith = (props: Props) => ({
    get: () => ({ id: 'device', type: 'device', props }) as unknown as DocNode,
  })
  const ctx = {
    client: { doc: nodeWith(shown), confirmedDoc: nodeWith(confirmed), unconfirmedOps: () => [] },
    folder: { isUnshared: () => false },
    ids: { toDoc: (id: string) => id },
    log: { debug: () => {} },
    shadow: { exceptNotes: () => [live] },
  }
  const previewValues = () =>
    new Map(Object.entries(version).map(([key, value]) => [slotKey('device', key), value]))
  const sources = { records, kept: { isKept: () => false }, previewValues }
  return new AgreedLedger(ctx as unknown as ReturnContext, sources as unknown as LedgerSources)
}

test('after a merge, Live is said to hold the file that was read from it only where the session took that', () => {
  const wordsAfter = (taken: string): unknown[] => {
    const records = {
      agrees: () => false,
      applied: () => ({}),
      isMoved: () => false,
      hasUntold: () => false,
      notMine: () => false,
    }
    const ledger = ledgerWhere(glass, { pluginState: soundOf(taken) }, {}, records)
    ledger.noteMerged('device', filesOf(glass)[0]!, { pluginState: soundOf('a') })
    const { word, notMine } = ledger.asRead().device?.sound ?? {}
    return [word, notMine]
  }
  deepEqual(wordsAfter('a'), ['glass:gongs:14', undefined])
  // Else the next return with the same Set would take it for new work.
  deepEqual(wordsAfter('b'), [undefined, 'glass:gongs:14'])
})

test('a sound picked a moment ago is a change to the one that the session has, however old the last point is', () => {
  const plugins = {
    appliedOf: () => soundOf('b').sha256,
    appliedWordOf: () => 'glass:bells:14',
    knownOf: () => 'glass:bells:14',
  }
  const session = { pluginState: soundOf('b') }
  const presets = { records: { loadedOf: () => undefined } }
  const modules = { plugins, presets, inDoubt: () => false } as unknown as ReturnModules
  const ledger = ledgerWhere(glass, session, session, new SlotRecords(modules))
  const atLastPoint = { props: { pluginState: soundOf('a') }, word: 'glass:harps:14' }
  ledger.reset(new Map([['device', new Map([['sound', atLastPoint]])]]))
  deepEqual(ledger.current().device?.sound, { props: session, word: 'glass:bells:14' })
})

test('a rack that Live still has is known with its samples, though the session has another one by now', () => {
  const rack = deviceIn({ className: 'DrumGroupDevice', _digest: 'kick' })
  const [former, now] = ['a', 'b'].map((letter) => ({
    preset: soundOf(letter),
    presetFiles: [soundOf(letter)],
  }))
  const records = {
    agrees: () => false,
    isMoved: () => false,
    hasUntold: () => false,
    notMine: () => true,
    heldBefore: () => undefined,
    appliedFile: () => ({ props: { preset: { sha256: former!.preset.sha256 } } }),
  }
  const ledger = ledgerWhere(rack, now!, now!, records)
  ledger.reset(new Map([['device', new Map([['preset', { props: former! }]])]]))
  deepEqual(ledger.current().device?.preset?.props, former)
})

for (const [what, loaded] of [
  ['was picked right after', 'glass:bells:14'],
  ["couldn't be shared before", 'glass:gongs:14'],
] as const) {
  test(`Live holds a conflict's version as it was loaded, though its sound ${what}`, () => {
    const plugins = {
      appliedOf: () => soundOf('c').sha256,
      appliedWordOf: () => loaded,
      knownOf: () => 'glass:gongs:14',
    }
    const presets = { records: { loadedOf: () => undefined } }
    const modules = { plugins, presets, inDoubt: () => true } as unknown as ReturnModules
    const [session, version] = [{ pluginState: soundOf('a') }, { pluginState: soundOf('c') }]
    const ledger = ledgerWhere(glass, session, session, new SlotRecords(modules), version)
    equal(ledger.current().device?.sound?.preview, loaded)
  })
}

test('a new device counts as shared with its contents before Live has said a word of them', () => {
  const session = { preset: soundOf('c') }
  const records = {
    loadedOf: () => session.preset.sha256,
    loadedAtOf: () => undefined,
    knownOf: () => ({ key: 'steps' }),
    confirmedDigestOf: () => undefined,
    partialOf: () => null,
  }
  const plugins = { knobs: { hadWindow: () => false } }
  const modules = { plugins, presets: { records } } as unknown as ReturnModules
  const steps = deviceIn({ className: 'MxDeviceAudioEffect' })
  const ledger = ledgerWhere(steps, session, session, new SlotRecords(modules))
  deepEqual(ledger.current().device?.preset, { props: session, word: NOT_KNOWN, key: 'steps' })
})

test("a Set's file that was merged still says where it has the version of a conflict", () => {
  const entry = { props: { preset: null }, word: 'empty', preview: 'mine' }
  const before = { rack: { preset: entry }, other: { preset: { word: 'old' } } }
  const words = new Map([
    ['rack preset', 'mine'],
    ['other preset', 'new'],
  ])
  const after = agreedMerged(before, words)
  deepEqual(after, { rack: { preset: entry }, other: { preset: { notMine: 'new' } } })
})

test("a rack that was replaced after a save is marked as not the person's, though it was agreed then", () => {
  const preset = { props: { preset: null }, word: 'old~0' }
  const then = new Map([['rack', deviceIn({ _digest: 'old~0' })]])
  const live = deviceIn({ _digest: 'new~0' })
  const replaced = (now: Record<string, unknown>) => replacedSince(then, now, () => live)
  const after = agreedMerged(
    { rack: { preset } },
    replaced({ rack: { preset: { word: 'new~0' } } }),
  )
  deepEqual(after, { rack: { preset: { ...preset, notMine: 'old~0' } } })
  deepEqual(replaced({ rack: { preset } }).size, 0)
})
