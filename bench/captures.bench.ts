// Cutting a clip out of minutes of taps, and telling the passes of an offline render apart.
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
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

const RATE = 48_000
const CHUNKS = 90
const CHUNK_FRAMES = 2 * RATE

function timed<T>(what: string, work: () => T): T {
  const start = performance.now()
  const result = work()
  console.log(`  ${what}: ${(performance.now() - start).toFixed(1)} ms`)
  return result
}

/** Work that is spread over turns of the event loop. */
async function paced(what: string, work: () => Promise<unknown>): Promise<void> {
  const start = performance.now()
  let [last, longest] = [start, 0]
  const look = (): void => {
    longest = Math.max(longest, performance.now() - last)
    last = performance.now()
  }
  const timer = setInterval(look, 1)
  await work()
  clearInterval(timer)
  look()
  console.log(
    `  ${what}: ${(last - start).toFixed(1)} ms, longest pause ${longest.toFixed(1)} ms (goal 50)`,
  )
}

export default async function bench(): Promise<void> {
  const dir = mkdtempSync(join(tmpdir(), 'taps-'))
  try {
    const sound = new Float32Array(CHUNK_FRAMES * 2).fill(0.25)
    const paths = Array.from({ length: CHUNKS }, (_, i) => join(dir, `${i}.wav`))
    for (const path of paths)
      writeFileSync(path, Buffer.concat([Buffer.alloc(44), Buffer.from(sound.buffer)]))
    const texts = paths.map(
      (_, i) =>
        `kttap\t1\nrate\t${RATE}\npos\t0\t${4 * i}\t120\t${2000 * i}\nend\t${CHUNK_FRAMES}\n`,
    )
    const clip = { id: 'c', where: { arr: 200 }, length: 16, loop: false, next: null, grid: 0 }
    const { frames } = timed('four bars and their tail, cut from three minutes', () => {
      const [run] = runsOf(texts.map((text) => parseTapIndex(text)!))
      return arrangementSound(run!, clip, chunkReader(paths))!
    })
    const out = join(dir, 'out.wav')
    await paced(`its ${(frames.buffer.byteLength / 2 ** 20).toFixed(1)} MB as a WAV file`, () =>
      writeFile(out, wavFile(frames, RATE)),
    )
    const song = new Float32Array(CHUNKS * sound.length).fill(0.25)
    await paced('all three minutes as a WAV file', () => writeFile(out, wavFile(song, RATE)))
    await paced('read back', () => readSound(out))
    timed('for comparison, reading every chunk', () => paths.forEach((path) => readFileSync(path)))
    const clips = Array.from({ length: 12 }, (_, slot) => ({ ...clip, where: { slot } }))
    timed('12 passes of which the last fits no clip', () =>
      sessionPassClips([...Array<number>(11).fill(16), 1], clips, 12),
    )
  } finally {
    rmSync(dir, { recursive: true })
  }
}
