import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type LoggerOptions, createLogger, errorText } from './logger.ts'

function logged(options: LoggerOptions): { log: ReturnType<typeof createLogger>; lines: string[] } {
  const lines: string[] = []
  return { log: createLogger({ ...options, write: (line) => lines.push(line) }), lines }
}

test('a line for machines is one JSON object, with the fields of every parent', () => {
  const { log, lines } = logged({ format: 'json', level: 'warn', base: { a: 1, room: 'x' } })
  log.info('not this one')
  log.child({ room: 'y' }).child({ n: 3 }).error('it failed', { n: 4 })
  assert.equal(lines.length, 1)
  const { time, ...rest } = JSON.parse(lines[0]!)
  assert.match(time, /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/)
  assert.deepEqual(rest, { level: 'error', msg: 'it failed', a: 1, room: 'y', n: 4 })
})

test('a line for people quotes only what has spaces', () => {
  const { log, lines } = logged({ format: 'pretty' })
  log.warn('careful', {
    room: 'a-b-1',
    n: 3,
    note: 'two words',
    gone: undefined,
    e: new Error('x'),
  })
  // oxlint-disable-next-line no-control-regex
  const plain = lines[0]!.replace(/\u001b\[\d+m/g, '')
  assert.match(plain, /^\d\d:\d\d:\d\d WRN careful room=a-b-1 n=3 note="two words" e="x"$/)
})

test('an error is logged with its stack', () => {
  assert.match(errorText(new Error('x')), /^Error: x\n +at /)
  assert.equal(errorText('y'), 'y')
})
