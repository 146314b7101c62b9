// Everything that a test can trigger, by name. A new lever is a function and a line here.
import type { Live } from '../live.ts'
import * as addOns from './add-ons.ts'
import * as arranging from './arranging.ts'
import * as automation from './automation.ts'
import * as clipWork from './clip-work.ts'
import * as contents from './contents.ts'
import * as controllers from './controllers.ts'
import * as deviceWork from './device-work.ts'
import * as editing from './editing.ts'
import * as files from './files.ts'
import * as freezing from './freezing.ts'
import * as machine from './machine.ts'
import * as noteTakes from './note-takes.ts'
import * as packs from './packs.ts'
import * as playing from './playing.ts'
import * as plugins from './plugins.ts'
import * as recording from './recording.ts'
import * as undoing from './undoing.ts'

const LEVERS = {
  ...addOns,
  ...arranging,
  ...automation,
  ...clipWork,
  ...contents,
  ...controllers,
  ...deviceWork,
  ...editing,
  ...files,
  ...freezing,
  ...machine,
  ...noteTakes,
  ...packs,
  ...playing,
  ...plugins,
  ...recording,
  ...undoing,
}

type All = typeof LEVERS
type Arguments<F> = F extends (live: Live, ...rest: infer A) => unknown ? A : never
type Result<F> = F extends (...all: never[]) => infer R ? Awaited<R> : never

/** Each lever as a method; it resolves once its result was sent to the app. */
export type Levers = { [K in keyof All]: (...given: Arguments<All[K]>) => Promise<Result<All[K]>> }

export function leversOf(live: Live): Levers {
  const levers = Object.entries(LEVERS).map(([name, lever]) => [
    name,
    async (given: never): Promise<unknown> => {
      const result = await (lever as (live: Live, given: never) => unknown)(live, given)
      await live.script.reporter.flushed()
      return result
    },
  ])
  return Object.fromEntries(levers) as Levers
}
