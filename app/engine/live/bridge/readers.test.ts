import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseEdition } from '../edition.ts'
import { plainHelperDetail } from './helper-texts.ts'
import * as ready from './readiness.ts'
import { parseHist } from './undo-history.ts'
import { readWelcome } from './welcome.ts'
import type { Welcome } from './welcome.ts'

test("a welcome keeps valid fields and drops those of the wrong type, and a session's id that is a path", () => {
  const sent = {
    t: 'welcome',
    proto: 1,
    script: '1.0.0',
    features: ['automation', 7, null],
    holds: 'x',
    pid: 'no',
    live: { version: 12, program: '/Live' },
    set: { name: 'Song', room: '../../song' },
    player: { folder: 3, players: [{ id: 't1' }, { id: 4 }], fx: true },
    newer: [1],
  }
  const { t: _, ...welcome } = readWelcome(sent)!
  assert.deepEqual(welcome, {
    proto: 1,
    script: '1.0.0',
    features: ['automation'],
    caps: {},
    live: { program: '/Live' },
    set: { name: 'Song' },
    player: { players: [{ id: 't1' }], fx: true },
    newer: [1],
  })
  assert.equal(readWelcome({ ...sent, proto: undefined }), null)
})

test('a feature counts only with the state and the flags of the service behind it', () => {
  const welcome = (fields: object): Welcome => readWelcome({ proto: 1, script: '1', ...fields })!
  const devices = (state: string, exports: unknown) =>
    welcome({ features: ['device-presets'], devices: { state, export: exports, import: true } })
  assert.equal(ready.liveDevicesReady(devices('starting', true)), true)
  assert.equal(ready.liveDevicesReady(devices('lost', true)), false)
  assert.equal(ready.liveDevicesReady(devices('ready', 1)), false)
  assert.equal(ready.liveDevicesReady(null), false)
  const automation = (write?: boolean) =>
    welcome({ features: ['automation'], automation: { state: 'ready', write } })
  assert.equal(ready.liveAutomationReady(automation()), true)
  assert.equal(ready.liveAutomationReady(automation(false)), false)
  assert.equal(
    ready.livePluginListReady(welcome({ devices: { plugins: true, state: 'ready' } })),
    true,
  )
})

test("parses an edition, an undo history and the native helper's texts", () => {
  const edition = parseEdition({
    source: 'name',
    product: 'x',
    limits: { tracks: 16.7, scenes: -1 },
  })
  const nothing = null
  assert.deepEqual(edition, {
    source: 'name',
    product: nothing,
    limits: { tracks: 16, returns: nothing, scenes: nothing, inputs: nothing, outputs: nothing },
    has: {
      complexWarp: nothing,
      video: nothing,
      rex: nothing,
      takeLanes: nothing,
      linkedTracks: nothing,
      maxForLive: nothing,
    },
    devicesOff: nothing,
    devicesComplete: false,
    demoSet: nothing,
  })
  assert.equal(parseEdition({ source: 'guess' }), null)

  const steps = Array.from({ length: 70 }, (_, serial) => ({ serial, text: 'x'.repeat(200) }))
  const hist = parseHist({ seq: 1, serial: 70, steps })!
  assert.equal(hist.steps.length, 63)
  assert.deepEqual(hist.steps[0], { serial: 1, kind: 'unknown', text: 'x'.repeat(120) })
  assert.equal(parseHist({ seq: -1, serial: 1 }), null)
  assert.equal(parseHist({ seq: 1, serial: 2 ** 32 }), null)

  const words = {
    "Please REINSTALL Vantoro's Control Surface.": 'Please reinstall Vantoro.',
    'It is in the control-surfaces list': 'It is in Vantoro list',
    "Lost (an older Kestrin or Foo control surface still selected in Live's settings?)":
      "Lost (an older Vantoro still chosen in Live's settings?)",
  }
  for (const [said, plain] of Object.entries(words)) assert.equal(plainHelperDetail(said), plain)
})
