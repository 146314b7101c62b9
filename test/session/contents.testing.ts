// A band whose Lives have plug-ins, for the tests of what devices hold.
import type { TestContext } from 'node:test'
import type { LiveOptions } from '../../stand-ins/live/index.ts'
import { band } from '../world/index.ts'
import type { Musician } from '../world/index.ts'

export const PLUGINS = ['Glass', 'Smoke']

export async function duo(
  t: TestContext,
  lives: { ann?: LiveOptions; ben?: LiveOptions } = {},
  seed = 1,
) {
  const person = (live: LiveOptions = {}) => ({
    platform: 'darwin' as const,
    live: { plugins: PLUGINS, ...live },
  })
  const session = await band(t, {
    seed,
    people: { ann: person(lives.ann), ben: person(lives.ben) },
  })
  return { ...session, track: session.ann.live.set.tree.order('tracks')[0]! }
}

/** The commands of a kind that the musician's Live got. */
export const commands = ({ live }: Musician, kind: string): Record<string, unknown>[] =>
  live.record
    .flatMap(({ what, said }) => (what === 'command' ? [said as Record<string, unknown>] : []))
    .filter(({ c }) => c === kind)

export const codes = ({ problems }: Musician): string[] => problems.map(({ code }) => code)

/** Who set the key from now on, once for each time. */
export function settersOf({ session }: Musician, key: string): string[] {
  const names: string[] = []
  session.client.on('batch', ({ ops, actor }) => {
    if (ops.some((op) => op.op === 'set' && key in op.props)) names.push(actor.name)
  })
  return names
}
