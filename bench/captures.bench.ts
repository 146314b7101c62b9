// Cutting a clip out of minutes of taps, and telling the passes of an offline render apart.
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import {
  arrangementSound,
  chunkReader,
  parseTapIndex,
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

export default function bench(): void {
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
    timed(`its ${(frames.buffer.byteLength / 2 ** 20).toFixed(1)} MB as a WAV file`, () =>
      wavFile(frames, RATE),
    )
    timed('for comparison, reading every chunk', () => paths.forEach((path) => readFileSync(path)))
    const clips = Array.from({ length: 12 }, (_, slot) => ({ ...clip, where: { slot } }))
    timed('12 passes of which the last fits no clip', () =>
      sessionPassClips([...Array<number>(11).fill(16), 1], clips, 12),
    )
  } finally {
    rmSync(dir, { recursive: true })
  }
}
