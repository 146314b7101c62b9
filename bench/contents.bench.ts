// What sharing a large rack and a large plug-in state costs the engine.
import { createHash, randomBytes } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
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
import { amount, fastest, inMemoryFolder, report, withLongestPause } from './tools/index.ts'

const SAMPLES = 500
const RACK_BYTES = 20e6
const ROUNDS = 5

const sha256 = (data: string | Buffer): string => createHash('sha256').update(data).digest('hex')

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
  // Each pad gets 20e6 / 500 = 40,000 bytes, filled with as many knobs as that holds by the length
  // of knob 0. Later ids have more digits, so the rack may come out slightly larger.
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
  // The least that any reading of these bytes has to do. The limit below is a multiple of it, so
  // it moves with the speed of the computer.
  const bare = fastest(ROUNDS, () => sha256(gunzipSync(bytes)))
  const ms = fastest(ROUNDS, () => {
    const xml = presetXml(bytes)
    // The hash of the path takes the place of the hash of a sample's contents. No sample exists on
    // disk, and reading them is no part of what is measured.
    const shas = new Map(scanFileRefs(xml).map(({ path }) => [path, sha256(path)]))
    contentKey(toTemplate(xml, shas))
  })
  report(`a rack of 20 MB with ${SAMPLES} samples, read, made a template and keyed`, ms, 'ms', {
    atMost: 5 * bare,
    beside: `unpacked and hashed: ${amount(bare)}`,
  })
}

/** The relay runs in this process, as it does for a host. */
async function largeState(dir: string): Promise<void> {
  // Because the relay shares this process, the pauses measured below include its own work on the
  // upload.
  const relay = await startRelay(testConfig({ dataDir: join(dir, 'relay') }))
  const { record, editorKey } = relay.rooms.create('Song')
  const cache = join(dir, 'cache')
  const files = new FileSync(new RelayApi(relay.url), record.id, editorKey, cache)
  // The state has the largest size that the capture code names, and its file is filled anew in
  // each round.
  const saved = { path: join(dir, 'state'), size: MAX_STATE_BYTES, crc: 0, uid: 'uid' }
  const computer = thisComputer()
  // Answers at once with the file on disk, so no time of Live or of a plug-in is in the result.
  const bridge = { exportPluginState: async () => saved }
  // The cast hides from the compiler that this context has just four members. Code under
  // PluginStates that starts to use another one will find it undefined here, and it must then be
  // added.
  const ctx = { computer, clock: computer.clock, log: noopLogger, bridge } as unknown as SyncContext
  // Every lookup of a local or cached copy finds nothing, which leaves the exported state as the
  // one source.
  const nowhere = (): null => null
  const plugins = new PluginStates(
    ctx,
    files,
    { cachedPath: nowhere, localPath: nowhere, copyOf: nowhere },
    cache,
  )
  const pauses: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    // Fresh random bytes give each round new contents, so no round can profit from what an earlier
    // one uploaded. Writing them comes before the measurement starts.
    writeFileSync(saved.path, randomBytes(saved.size))
    const { pauseMs } = await withLongestPause(
      () =>
        new Promise<void>((uploaded, failed) => {
          // The promise settles through the two callbacks, since the upload may go on after
          // `prepare` has returned. A rejection of `prepare` itself is passed on as well; without
          // that, the round would wait forever.
          const live = { id: 'synth', type: 'device', parent: null, props: {} }
          plugins.prepare(live, () => true, { uploaded, uploadFailed: failed }).catch(failed)
        }),
    )
    pauses.push(pauseMs)
  }
  // The worst of the five rounds counts, as a single long pause is what somebody would notice.
  report('a plug-in state of 16 MiB shared, longest pause', Math.max(...pauses), 'ms', {
    atMost: 50,
  })
  // The client stops before the relay that it talks to.
  files.stop()
  await relay.close()
}

await inMemoryFolder(largeState)
largeRack()
