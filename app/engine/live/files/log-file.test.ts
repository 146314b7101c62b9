import assert from 'node:assert/strict'
import { readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { systemClock } from '@vantoro/core'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { LogFile } from './log-file.ts'

function logAt(t: TestContext, start: Date) {
  const time = { now: start.getTime() }
  const log = new LogFile(join(temporaryFolder(t), 'logs'), {
    pid: 7,
    clock: { ...systemClock, now: () => time.now },
  })
  t.after(() => log.close())
  const records = () =>
    readFileSync(log.path, 'utf8')
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line))
  return { log, time, records }
}

test('both forms of a link lose their secret, and messages their colours', (t) => {
  const { log, records } = logAt(t, new Date('2026-05-01T09:30:00Z'))
  log.write('info', '\u001b[1;31mopened\u001b[0m http://h/r/abc#k=Se-cr_et.', {
    link: 'kestrin://join#l=aHR0cA_-x&n=Song',
    nested: ['https://site/join?n=a&l=aHR0+/c=', 'level=1&ok=2'],
  })
  assert.deepEqual(records(), [
    {
      t: '2026-05-01T09:30:00.000Z',
      pid: 7,
      level: 'info',
      msg: 'opened http://h/r/abc#k=….',
      link: 'kestrin://join#l=…&n=Song',
      nested: ['https://site/join?n=a&l=…', 'level=1&ok=2'],
    },
  ])
})

test('a new day gets a new file, and only daily files older than a week go', (t) => {
  const { log, time } = logAt(t, new Date(2026, 2, 2, 23, 59, 59))
  log.logger.debug('late')
  for (const name of [
    'kestrin-2026-02-24.log',
    'kestrin-2026-02-25.log',
    'kestrin-2020-01-01.log.bak',
  ]) {
    writeFileSync(join(log.dir, name), '')
  }
  time.now += 1000
  log.logger.debug('early')
  assert.deepEqual(readdirSync(log.dir).sort(), [
    'kestrin-2020-01-01.log.bak',
    'kestrin-2026-02-25.log',
    'kestrin-2026-03-02.log',
    'kestrin-2026-03-03.log',
  ])
})

test('after a failure the log pauses for a minute, then reports how much was lost', (t) => {
  const { log, time, records } = logAt(t, new Date(2026, 2, 2, 12))
  writeFileSync(log.dir, 'a file in the place of the folder')
  log.write('info', 'fails')
  rmSync(log.dir)
  time.now += 59_999
  log.write('info', 'dropped')
  time.now += 1
  log.write('info', 'written')
  assert.deepEqual(
    records().map(({ level, lost }) => [level, lost]),
    [
      ['warn', 2],
      ['info', undefined],
    ],
  )
})
