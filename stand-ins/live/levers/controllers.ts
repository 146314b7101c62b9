// The knobs and faders of a MIDI controller, which aren't the computer's own keys and mouse: Live hears neither that
// somebody is at work nor when they let go.
import type { Live } from '../live.ts'

/** Turns one through these values, one at each tick, which moves what is mapped to it. */
export async function turn(
  live: Live,
  { id, key, values }: { id: string; key: string; values: readonly number[] },
): Promise<void> {
  const { set, options } = live
  for (const [i, value] of values.entries()) {
    set.edit('person', 'Move', () => void set.put(set.get(id), { [key]: value }), i > 0)
    await live.pass(options.tickMs)
  }
}
