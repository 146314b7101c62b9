// `npm start`: runs the demo until Ctrl+C.
import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '@vantoro/core'
import { givenRelay, thisComputer } from '../../app/engine/live/index.ts'
import { RelayApi } from '../../app/engine/storage/index.ts'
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

/** Ann's app would start a relay of its own where none answers, and everyone in the network could reach that. */
async function relayOrExit(): Promise<string | undefined> {
  try {
    const url = givenRelay(process.env)
    if (url !== null) await new RelayApi(url).info()
    return url ?? undefined
  } catch (error) {
    console.error(messageOf(error))
    process.exit(1)
  }
}

const starting = startDemo(folderOrExit(), {
  lending: process.env.KESTRIN_LEND === '1',
  relayUrl: await relayOrExit(),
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
if (!stopping)
  console.log(`
  Ann and Ben each have Vantoro and a simulated Live. Open this in your browser:

      ${url}

  Ctrl+C ends everything.
`)
