// The engine's program. The desktop app forks it, and so can anyone with `child_process.fork`.
import { runEngineProcess } from './program/engine-process.ts'

await runEngineProcess(process)
