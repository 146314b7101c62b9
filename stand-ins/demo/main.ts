// `npm start`: runs the demo until Ctrl+C.
import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '@vantoro/core'
import { givenRelay, thisComputer } from '../../app/engine/live/index.ts'
import { SOURCE_ROOT } from '../../app/main/shell/index.ts'
import { startDemo } from './demo.ts'

const RUNS = join(SOURCE_ROOT, '.demo')

/** Each run starts afresh in a folder named after its process, and leaves its logs there until the next. */
function freshFolder(): string {
  const { pid, processExists } = thisComputer()
  mkdirSync(RUNS, { recursive: true })
  for (const run of readdirSync(RUNS).filter((name) => /^\d+$/.test(name))) {
    if (Number(run) !== pid && processExists(Number(run))) continue
    rmSync(join(RUNS, run), { recursive: true, force: true })
  }
  return join(RUNS, String(pid))
}

function folderOrExit(): string {
  try {
    return freshFolder()
  } catch (error) {
    console.error(
      `The demo keeps its files in ${RUNS}, which can't be written: ${messageOf(error)}`,
    )
    process.exit(1)
  }
}

function relayOrExit(): string | undefined {
  try {
    return givenRelay(process.env) ?? undefined
  } catch (error) {
    console.error(messageOf(error))
    process.exit(1)
  }
}

const starting = startDemo(folderOrExit(), {
  lending: process.env.KESTRIN_LEND === '1',
  relayUrl: relayOrExit(),
  createToken: process.env.KESTRIN_CREATE_TOKEN,
})
let stopping: Promise<void> | undefined

// npm passes Ctrl+C on although the terminal has sent it here too, so it may arrive twice.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  process.on(signal, () => {
    stopping ??= starting.then((demo) => demo.stop()).then(() => process.exit(0))
  })
}

const { url } = await starting
console.log(`
  Ann and Ben each have Vantoro and a simulated Live. Open this in your browser:

      ${url}

  Ctrl+C ends everything.
`)
