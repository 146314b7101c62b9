// Pointing a large plug-in state at the share drive: noise, as embedded audio is, with paths in its raw
// bytes and in a compressed block.
import { randomBytes } from 'node:crypto'
import { deflateSync } from 'node:zlib'
import { chooseBase, relocate, searchableState, shareToken } from '../app/engine/content/index.ts'
import { amount, report, timed, withLongestPause } from './tools/index.ts'

const STATE_BYTES = 16 * 2 ** 20
const BLOCK_BYTES = 64 * 2 ** 10
const FILES = Array.from(
  { length: 200 },
  (_, n) => `C:\\Users\\mia\\Music\\Samples\\Drums\\${n}.wav`,
)

function largeState(): Buffer {
  const state = randomBytes(STATE_BYTES)
  // The paths lie 40,000 bytes apart, the last at 7,960,000, well before the compressed block.
  // They alternate between UTF-16 and UTF-8, and the zero at the end keeps the noise behind from
  // running on into the name.
  for (const [n, file] of FILES.entries())
    state.write(`${file}\0`, n * 40_000, n % 2 ? 'utf8' : 'utf16le')
  let [text, block] = ['', Buffer.alloc(0)]
  // The compressed size is known only after compressing, so the text grows until it suffices. The
  // random numbers keep the repeated paths from shrinking to almost nothing.
  while (block.length < BLOCK_BYTES) {
    text += FILES.map((file) =>
      JSON.stringify({ file, gain: Math.random(), pan: Math.random() }),
    ).join()
    block = deflateSync(text)
  }
  block.copy(state, STATE_BYTES - 2 * BLOCK_BYTES)
  return state
}

const data = largeState()
/**
 * Searching for what isn't there reads the state to its end.
 */
const bare = timed(() => Buffer.from(data).includes('no such path'))
const { ms, pauseMs } = await withLongestPause(async () => {
  const state = await searchableState(data)
  const chosen = await chooseBase(state, FILES, [])
  const made =
    'why' in chosen
      ? chosen
      : await relocate(state, [{ ...chosen, token: shareToken('bench') }], 'W')
  // Without this, a relocation that gave up early or passed over the one compressed block would
  // look like a fast one.
  if ('why' in made || made.blocks !== 1)
    throw new Error('why' in made ? made.why : 'the block was missed')
})
report('a state of 16 MiB', ms, 'ms', {
  atMost: 2000,
  beside: `one copy and one search: ${amount(bare)}`,
})
report('longest pause', pauseMs, 'ms')
