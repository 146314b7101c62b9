// What sharing a large rack and a large plug-in state costs the engine.
import { createHash, randomBytes } from 'node:crypto'
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { gunzipSync } from 'node:zlib'
import { noopLogger } from '@vantoro/core'
import { startRelay, testConfig } from '@vantoro/relay'
import { MAX_STATE_BYTES, PluginStates } from '../app/engine/capture/index.ts'
import type { SyncContext } from '../app/engine/context/index.ts'
import { thisComputer } from '../app/engine/live/index.ts'
import {
  contentKey,
  presetBytes,
  presetXml,
  scanFileRefs,
  toTemplate,
} from '../app/engine/sets/index.ts'
import { device, fileRef, preset, rack } from '../app/engine/sets/presets/preset.testing.ts'
import { FileSync, RelayApi } from '../app/engine/storage/index.ts'
import { memoryFolder } from './memory-folder.ts'

const SAMPLES = 500
const RACK_BYTES = 20e6
const ROUNDS = 5

const sha256 = (data: string | Buffer): string => createHash('sha256').update(data).digest('hex')

function fastest(work: () => unknown): number {
  const times = Array.from({ length: ROUNDS }, () => {
    const start = performance.now()
    work()
    return performance.now() - start
  })
  return Math.min(...times)
}

/** A knob as Live writes it inside a rack: mostly ids, floats and indentation. */
const knob = (id: number): string =>
  [
    '<Knob>',
    '\t<LomId Value="0" />',
    `\t<Manual Value="${Math.random().toFixed(9)}" />`,
    '\t<MidiControllerRange>',
    '\t\t<Min Value="0.0003162277571" />',
    '\t\t<Max Value="1" />',
    '\t</MidiControllerRange>',
    ...['AutomationTarget', 'ModulationTarget'].flatMap((target) => [
      `\t<${target} Id="${id}">`,
      '\t\t<LockEnvelope Value="0" />',
      `\t</${target}>`,
    ]),
    '</Knob>',
  ]
    .map((line) => `\n${'\t'.repeat(8)}${line}`)
    .join('')

function largeRack(): void {
  const knobs = Math.round(RACK_BYTES / SAMPLES / knob(0).length)
  const pads = Array.from({ length: SAMPLES }, (_, pad) => {
    const sample = fileRef({ path: `/Users/ann/Samples/${pad}.wav` })
    return [
      device(
        'OriginalSimpler',
        sample + Array.from({ length: knobs }, (_, id) => knob(id)).join(''),
      ),
    ]
  })
  const bytes = presetBytes(preset(rack(pads)))
  const bare = fastest(() => sha256(gunzipSync(bytes)))
  const ms = fastest(() => {
    const xml = presetXml(bytes)
    const shas = new Map(scanFileRefs(xml).map(({ path }) => [path, sha256(path)]))
    contentKey(toTemplate(xml, shas))
  })
  console.log(
    `  a rack of 20 MB with ${SAMPLES} samples, read, made a template and keyed: ${ms.toFixed(0)} ms` +
      `  (unpacked and hashed: ${bare.toFixed(0)} ms; ${(ms / bare).toFixed(1)} times, goal 5)`,
  )
}

/** The relay runs in this process, as it does for a host. */
async function largeState(dir: string): Promise<void> {
  const relay = await startRelay(testConfig({ dataDir: join(dir, 'relay') }))
  const { record, editorKey } = relay.rooms.create('Song')
  const cache = join(dir, 'cache')
  const files = new FileSync(new RelayApi(relay.url), record.id, editorKey, cache)
  const saved = { path: join(dir, 'state'), size: MAX_STATE_BYTES, crc: 0, uid: 'uid' }
  const computer = thisComputer()
  const bridge = { exportPluginState: async () => saved }
  const ctx = { computer, clock: computer.clock, log: noopLogger, bridge } as unknown as SyncContext
  const nowhere = (): null => null
  const plugins = new PluginStates(
    ctx,
    files,
    { cachedPath: nowhere, localPath: nowhere, copyOf: nowhere },
    cache,
  )
  const pauses: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    writeFileSync(saved.path, randomBytes(saved.size))
    const delays = monitorEventLoopDelay({ resolution: 1 })
    delays.enable()
    await new Promise<void>((uploaded, failed) => {
      const live = { id: 'synth', type: 'device', parent: null, props: {} }
      plugins.prepare(live, () => true, { uploaded, uploadFailed: failed }).catch(failed)
    })
    delays.disable()
    pauses.push(delays.max / 1e6)
  }
  console.log(
    `  a plug-in state of 16 MiB, shared: the longest pause ${Math.max(...pauses).toFixed(0)} ms  (goal 50)`,
  )
  files.stop()
  await relay.close()
}

export default async function contents(): Promise<void> {
  const dir = memoryFolder()
  try {
    await largeState(dir)
  } finally {
    rmSync(dir, { recursive: true, force: true })
  }
  largeRack()
}
