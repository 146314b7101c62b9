// From a clip in Live, through the document, the catalog and a job, to the samples of a WAV file.
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import {
  PluginCatalog,
  RENDER_RATE,
  RenderModel,
  RenderProgram,
  jobText,
  songTimeOf,
} from '../../app/engine/render/index.ts'
import type { JobPlugin, RenderClip, RenderJob } from '../../app/engine/render/index.ts'
import {
  ECHO_S,
  RELEASE_S,
  amplitudeAt,
  firstState,
  peakOf,
  readWav,
} from '../../stand-ins/render/index.ts'
import { band } from '../world/index.ts'
import { errorsOf } from './studio.testing.ts'

/** At 120 beats a minute. */
const BEAT = RENDER_RATE / 2

/** Where sound begins after silence. */
const onsets = (sound: Float32Array): number[] =>
  Array.from(sound.keys()).filter((at) => sound[at] !== 0 && !sound[at - 1] && !sound[at - 2])

test("a collaborator's clip is rendered with its notes at their frames", async (t) => {
  const person = { render: true, live: { tracks: 1, plugins: ['Nova', 'Hall'] } }
  const { ann, ben, clock, settle } = await band(t, { people: { ann: person, ben: person } })
  const track = ann.live.set.tree.order('tracks')[0]!
  await ann.do.load({ track, device: 'Nova', plugin: true, kind: 'instrument' })
  await ann.do.load({ track, device: 'Hall', plugin: true })
  const notes = [
    { pitch: 57, start: 0.5, duration: 0.5, velocity: 127 },
    { pitch: 76, start: 3, duration: 1, velocity: 64 },
  ]
  await ann.do.addClips({ track, props: { view: 'arrangement', start: 8, length: 4 }, notes })
  await settle()

  const { computer, session } = ben
  const { doc } = session.client
  const { chain, clips } = new RenderModel(computer.platform).rendersOf(
    doc,
    doc.all().find(({ type }) => type === 'track')!.id,
  )
  assert.ok(chain.kind === 'ok')
  const catalog = new PluginCatalog({ computer })
  const plugins: JobPlugin[] = []
  for (const { format, pluginId: id, name, state } of chain.plugins) {
    const found = await clock.finish(catalog.resolve({ format, id, name }))
    plugins.push({ format, ...found!, statePath: await clock.finish(session.files!.fetch(state)) })
  }
  assert.deepEqual(readFileSync(plugins[0]!.statePath!), firstState('Nova'))

  const { clip, playback, exact } = clips[0]!
  const song = songTimeOf(doc)
  let files = 0
  const render = async (job: Partial<RenderJob>, more: Partial<RenderClip> = {}) => {
    const out = join(computer.tempDir, `${++files}.wav`)
    const played = {
      id: clip.id,
      startBeat: exact.startBeat,
      out,
      playback,
      exact: { ...exact, params: [] },
      ...more,
    }
    const file = computer.writeFile(
      'job.txt',
      jobText({ ...song, exact: song, plugins: plugins.slice(0, 1), clips: [played], ...job }),
    )
    assert.deepEqual(
      errorsOf(
        await clock.finish(
          new RenderProgram(computer).runRender(computer.render.exe, file, 60_000),
        ),
      ),
      {},
    )
    return { out, sound: readWav(out).samples }
  }

  const dry = await render({})
  assert.deepEqual(onsets(dry.sound), [0.5 * BEAT, 3 * BEAT])
  assert.equal(dry.sound.length, 4 * BEAT + RELEASE_S * RENDER_RATE)
  const loudest = (beat: number): number | undefined =>
    [220, 659.26].find(
      (hertz) =>
        amplitudeAt(dry.sound.subarray(beat * BEAT, (beat + 0.5) * BEAT), hertz, RENDER_RATE) >
        0.05,
    )
  assert.deepEqual([loudest(0.5), loudest(2), loudest(3)], [220, undefined, 659.26])
  assert.deepEqual((await render({ exact: undefined })).sound, dry.sound)

  const wet = await render({ plugins })
  assert.equal(wet.sound.length, dry.sound.length + ECHO_S * RENDER_RATE)
  assert.deepEqual(
    (await render({ plugins: plugins.slice(1), fromSource: true }, { source: dry.out })).sound,
    wet.sound,
  )

  const tempoMap = [
    { beat: 9, value: 120 },
    { beat: 9, value: 60 },
  ]
  assert.deepEqual(onsets((await render({ exact: { tempoMap } })).sound), [0.5 * BEAT, 5 * BEAT])
  const knob = { plug: 0, id: 3, kind: 'f', points: [{ beat: 0, value: 0 }] } as const
  assert.equal(
    peakOf((await render({}, { exact: { ...exact, params: [knob] } })).sound),
    peakOf(dry.sound) / 4,
  )
  // A loop's file is its second round, which begins with the first one's tail.
  const loop = await render({ exact: undefined }, { playback: { ...playback, mode: 'loop' } })
  assert.deepEqual([loop.sound.length, onsets(loop.sound)], [4 * BEAT, [0, 0.5 * BEAT, 3 * BEAT]])
})
