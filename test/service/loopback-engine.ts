// The engine's program, with a built-in relay that only this computer reaches.
import { runEngineProcess } from '../../app/engine/service/index.ts'

await runEngineProcess(process, { hostOnLan: false })
