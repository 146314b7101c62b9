// Cutting a clip out of minutes of taps, and telling the passes of an offline render apart.
import { readFileSync, writeFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import {
  arrangementSound,
  chunkReader,
  parseTapIndex,
  readSound,
  runsOf,
  sessionPassClips,
  wavFile,
} from '../app/engine/peersound/index.ts'
import { amount, collectGarbage, inFolder, report, timed, withLongestPause } from './tools/index.ts'

const RATE = 48_000
/**
 * 90 chunks of two seconds are the three minutes named in the reports.
 */
const CHUNKS = 90
const CHUNK_FRAMES = 2 * RATE

const PAUSE = { atMost: 50 }

/**
 * Judges the longest pause during the work and not its total time, which is only shown beside it.
 */
async function paced(what: string, work: () => Promise<unknown>): Promise<void> {
  const { ms, pauseMs } = await withLongestPause(work)
  report(`${what}, longest pause`, pauseMs, 'ms', { ...PAUSE, beside: `in all: ${amount(ms)}` })
}

await inFolder(async (dir) => {
  const sound = new Float32Array(CHUNK_FRAMES * 2).fill(0.25)
  const paths = Array.from({ length: CHUNKS }, (_, i) => join(dir, `${i}.wav`))
  // Each file is 44 zero bytes and then the samples, so there is no filled-in header in front of
  // them.
  for (const path of paths)
    writeFileSync(path, Buffer.concat([Buffer.alloc(44), Buffer.from(sound.buffer)]))
  // At 120 beats a minute a chunk of two seconds holds 4 beats, so chunk i starts at beat 4 * i
  // and at 2000 * i ms. The clip below starts at beat 200, which is the start of chunk 50, and its
  // 16 beats cover chunks 50 to 53 before the tail.
  const texts = paths.map(
    (_, i) => `kttap\t1\nrate\t${RATE}\npos\t0\t${4 * i}\t120\t${2000 * i}\nend\t${CHUNK_FRAMES}\n`,
  )
  const clip = { id: 'c', where: { arr: 200 }, length: 16, loop: false, next: null, grid: 0 }
  // Buffers left over from building the files would otherwise be freed during the measurement and
  // make the difference too small.
  collectGarbage()
  const [buffers, start] = [process.memoryUsage().arrayBuffers, performance.now()]
  const [run] = runsOf(texts.map((text) => parseTapIndex(text)!))
  const { frames } = arrangementSound(run!, clip, chunkReader(paths))!
  const ms = performance.now() - start
  // No collection is forced before this reading, so buffers used along the way count too, unless
  // V8 has freed them already.
  const taken = process.memoryUsage().arrayBuffers - buffers
  const bare = timed(() => paths.forEach((path) => readFileSync(path)))
  report('four bars and their tail, cut from three minutes', ms, 'ms', {
    ...PAUSE,
    beside: `reading every chunk: ${amount(bare)}`,
  })
  report('memory for that', taken / 1e6, 'MB', {
    // In proportion to the clip: its frames, the bytes that they were read from, and some room.
    atMost: (3 * frames.buffer.byteLength) / 1e6,
    beside: `all taps: ${amount((CHUNKS * sound.byteLength) / 1e6, 'MB')}`,
  })

  const out = join(dir, 'out.wav')
  await paced('that clip as a WAV file', () => writeFile(out, wavFile(frames, RATE)))
  const song = new Float32Array(CHUNKS * sound.length).fill(0.25)
  // This overwrites the shorter file, so the reading after it gets all three minutes: 90 * 192,000
  // samples, or 69 MB of floats.
  await paced('all three minutes as a WAV file', () => writeFile(out, wavFile(song, RATE)))
  await paced('read back', () => readSound(out))

  const clips = Array.from({ length: 12 }, (_, slot) => ({ ...clip, where: { slot } }))
  // Eleven passes have the length of the clips, 16, and the last has length 1, which no clip has.
  // As all twelve clips are equally long, length alone can't tell which of them a pass belongs to.
  const passes = timed(() => sessionPassClips([...Array<number>(11).fill(16), 1], clips, 12))
  report('12 passes of which the last fits no clip', passes, 'ms', { atMost: 50 })
})
