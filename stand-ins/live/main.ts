// The program: a Live of its own, which ends when its input does. Each line of input is a lever as JSON,
// {"do": "rename", "id": "…", "name": "Bass"}, and is answered by a line when it is done.
import { createInterface } from 'node:readline'
import { isPlainObject, noopLogger, type LogFields, type Logger } from '@vantoro/core'
import { readArguments } from './arguments.ts'
import { startLive, type Live } from './index.ts'

const say = (line: Record<string, unknown>): void => console.log(JSON.stringify(line))

const write =
  (level: string) =>
  (message: string, fields: LogFields = {}): void =>
    console.error(`${level} ${message}`, JSON.stringify(fields))

const log: Logger = {
  debug: write('debug'),
  info: write('info'),
  warn: write('warn'),
  error: write('error'),
}

async function pull(live: Live, line: string): Promise<void> {
  let order: unknown
  try {
    order = JSON.parse(line)
    if (!isPlainObject(order)) throw new Error('a lever is an object')
    const { do: name, ...given } = order
    if (typeof name !== 'string' || !Object.hasOwn(live.do, name)) throw new Error('no such lever')
    const lever = live.do[name as 'set'] as (given: unknown) => Promise<unknown>
    say({ event: 'done', order, result: await lever(given) })
  } catch (error) {
    say({
      event: 'failed',
      order: order ?? line,
      error: error instanceof Error ? error.message : error,
    })
  }
}

const { options, quiet } = readArguments(process.argv.slice(2))
const live = await startLive({ ...options, log: quiet ? noopLogger : log })
say({ event: 'ready', ...live.endpoint })

const end = (): void => void live.stop().then(() => process.exit(0))
live.onQuit = () => process.exit(0)
createInterface({ input: process.stdin })
  .on('line', (line) => void pull(live, line))
  .on('close', end)
process.on('SIGTERM', end)
process.on('SIGINT', end)
