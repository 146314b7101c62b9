// The stand-in as a process of its own. `KESTRIN_RENDER_STAND_IN` holds its settings as JSON.
import { systemClock } from '@vantoro/core'
import { runProgram } from './program.ts'
import { writerTo } from './system.ts'
import type { System } from './system.ts'

const system: System = {
  pid: process.pid,
  clock: systemClock,
  settings: JSON.parse(process.env['KESTRIN_RENDER_STAND_IN'] ?? '{}'),
  print: writerTo(process.stdout),
  warn: writerTo(process.stderr),
  input: process.stdin,
}
// Plug-ins install signal handlers of their own, so a polite signal may end nothing.
process.on('SIGTERM', () => {})
const code = await runProgram(system, process.argv.slice(2))
await system.print('')
process.exit(code)
