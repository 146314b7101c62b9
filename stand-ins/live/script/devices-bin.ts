// The status file of the native helper: it says whether a dialog is open, and beats while Live runs.
import { closeSync, openSync, writeSync } from 'node:fs'
import type { Live } from '../live.ts'

const SIZE = 120
const MAGIC = 0x4c564544
const MODAL_WINDOW = 1
const MESSAGE_BOX = 2
const SAYS = 128
const BEAT_MS = 1000

/** Returns the function that stops it. */
export function beat(path: string, live: Live): () => void {
  const file = openSync(path, 'w')
  const write = (): void => {
    const bytes = Buffer.alloc(SIZE)
    const { waiting, what } = live.dialog.state
    const open = waiting ? (what === 'window' ? MODAL_WINDOW : MESSAGE_BOX) : 0
    const words: [at: number, value: number][] = [
      [0, MAGIC],
      [4, 1],
      [8, live.pid],
      [12, live.options.nativeGen],
      [24, 1],
      [76, SAYS | open],
    ]
    for (const [at, value] of words) bytes.writeUInt32LE(value, at)
    bytes.writeBigUInt64LE(BigInt(live.clock.now()), 88)
    // In place: whoever reads it finds the whole header at any time.
    writeSync(file, bytes, 0, SIZE, 0)
  }
  write()
  const end = live.clock.every(BEAT_MS, write)
  return () => {
    end()
    closeSync(file)
  }
}
