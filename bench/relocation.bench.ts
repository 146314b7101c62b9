// Pointing a large plug-in state at the share drive: noise, as embedded audio is, with paths in its raw
// bytes and in a compressed block.
import { randomBytes } from 'node:crypto'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { deflateSync } from 'node:zlib'
import { chooseBase, relocate, searchableState, shareToken } from '../app/engine/content/index.ts'

const STATE_BYTES = 16 * 2 ** 20
const BLOCK_BYTES = 64 * 2 ** 10
const FILES = Array.from(
  { length: 200 },
  (_, n) => `C:\\Users\\mia\\Music\\Samples\\Drums\\${n}.wav`,
)

function largeState(): Buffer {
  const state = randomBytes(STATE_BYTES)
  for (const [n, file] of FILES.entries())
    state.write(`${file}\0`, n * 40_000, n % 2 ? 'utf8' : 'utf16le')
  let [text, block] = ['', Buffer.alloc(0)]
  while (block.length < BLOCK_BYTES) {
    text += FILES.map((file) =>
      JSON.stringify({ file, gain: Math.random(), pan: Math.random() }),
    ).join()
    block = deflateSync(text)
  }
  block.copy(state, STATE_BYTES - 2 * BLOCK_BYTES)
  return state
}

export default async function relocation(): Promise<void> {
  const data = largeState()
  const plainStart = performance.now()
  Buffer.from(data).includes('no such path')
  const plain = performance.now() - plainStart

  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  await sleep(5)
  const [start, cpuBefore] = [performance.now(), process.cpuUsage()]
  const state = await searchableState(data)
  const chosen = await chooseBase(state, FILES, [])
  const made =
    'why' in chosen
      ? chosen
      : await relocate(state, [{ ...chosen, token: shareToken('bench') }], 'W')
  const ms = performance.now() - start
  const { user, system } = process.cpuUsage(cpuBefore)
  await sleep(5)
  delay.disable()
  if ('why' in made || made.blocks !== 1)
    throw new Error('why' in made ? made.why : 'the block was missed')
  console.log(
    `  a state of 16 MiB: ${ms.toFixed(0)} ms (goal 2,000), ${((user + system) / 1000).toFixed(0)} ms of processor time, longest pause ${(delay.max / 1e6).toFixed(0)} ms  (one copy and one search: ${plain.toFixed(0)} ms)`,
  )
}
