// The render program's command lines.
import { messageOf } from '@vantoro/core'
import { checkContent } from './content.ts'
import { Fatal, misbehave } from './faults.ts'
import { runJobFile } from './jobs/run-job.ts'
import { classIdOf, pluginId, readModule } from './plugins/modules.ts'
import { Server } from './serve/server.ts'
import { capsLine, capsOf } from './system.ts'
import type { System } from './system.ts'

/**
 * Besides `done` and `failed`, the keys are looked up by a Fatal's `event`, so both sets of names
 * must change together.
 */
const EXIT = { done: 0, failed: 1, crashed: 3, hung: 4 }

async function scan(system: System, module: string): Promise<void> {
  for (const { name, vst2Id, faults = [] } of readModule(module)) {
    // Runs before the plug-in's line is printed, so a fault that throws here leaves the earlier
    // plug-ins' lines in the output and none for this one.
    await misbehave(system, [...(system.settings.faults ?? []), ...faults], 'scan')
    // The name comes last, in the third column after a VST2 id and in the fourth after the two
    // VST3 ids.
    const ids = vst2Id ? ['vst2', vst2Id] : ['vst3', classIdOf(name), pluginId(name)]
    await system.print(`${[...ids, name].join('\t')}\n`)
  }
}

function runCommand(system: System, command: string, args: string[]): Promise<void> {
  // The policy follows the word `sandbox`: `serve sandbox P` looks at 0, and `job FILE sandbox P`
  // at 1, after the file.
  const policyAt = (at: number): string | undefined =>
    args[at] === 'sandbox' ? args[at + 1] : undefined
  // Answered before the list of capabilities is consulted, so it works whatever the settings leave
  // out.
  if (command === 'caps') return system.print(capsLine(system.settings))
  // An older program takes a command that it doesn't know for the name of a job file.
  switch (capsOf(system.settings).includes(command) && command) {
    case 'scan':
      return scan(system, args[0] ?? '')
    case 'content':
      return checkContent(system, args)
    case 'serve':
      return new Server(system, policyAt(0)).run()
    case 'job':
      return runJobFile(system, args[0] ?? '', policyAt(1))
    default:
      return runJobFile(system, command)
  }
}

/** Resolves with the exit code. */
export async function runProgram(
  system: System,
  [command = '', ...args]: readonly string[],
): Promise<number> {
  try {
    await runCommand(system, command, args)
    return EXIT.done
  } catch (error) {
    if (error instanceof Fatal) {
      await system.warn(`${error.event}: ${error.message}\n`)
      return EXIT[error.event]
    }
    const wholeJob = ['scan', 'content'].includes(command) ? '' : '- '
    await system.print(`err ${wholeJob}${messageOf(error)}\n`)
    return EXIT.failed
  }
}
