import { deepEqual, equal } from 'node:assert/strict'
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { LOG_TAIL, logSizes, logTail, runSince, setFromLog } from './live-log.ts'
import { lastLiveRun, setupProblem } from './live-run.ts'

const START = new Date(2026, 2, 5, 9, 7, 0, 123).getTime()
const line = (text: string): string => `2026-03-05T09:07:00.123999: ${text}\r\n`
const STARTED = line('info: Started: Live 12.1.5 Build: x')
const SCRIPT = line('info: RemoteScriptMessage: (KestrinSurface) Initializing')
const LISTENS = line('info: Kestrin [info] bridge listening on 127.0.0.1:4')

const listing = (...scripts: string[]): string =>
  line('info: AMidiIO: Midi Remote Scripts: ') +
  scripts
    .map(
      (name, at) =>
        `  MidiRemoteScript ${at + 1} [Control Surface="${name}" Input="None" Output="None"]\r\n`,
    )
    .join('')

const traceback = (...lines: string[]): string =>
  ['Traceback (most recent call last):', ...lines]
    .map((text) => `${line(`error: RemoteScriptError: ${text}`)}\r\n`)
    .join('')

test('each stage of a start has its problem, once it has had its time', () => {
  const chosen = STARTED + listing('Vantoro')
  const cases = [
    ['', 120_000, undefined],
    ['', 120_001, 'live_not_started'],
    [STARTED, 500_000, undefined],
    [
      chosen + SCRIPT + STARTED + listing('Push', 'None') + listing('Vantoro'),
      0,
      'not_chosen Live 12.1.5 read its Control Surfaces as Push, None',
    ],
    [
      chosen + traceback('Kestrin: no port'),
      0,
      'script_failed Traceback (most recent call last):\nKestrin: no port',
    ],
    [chosen + traceback('in Push'), 30_000, undefined],
    [chosen, 30_001, 'script_missing'],
    [chosen + SCRIPT, 500_000, undefined],
    [chosen + SCRIPT + LISTENS, 30_000, undefined],
    [chosen + SCRIPT + LISTENS, 30_001, 'not_connected'],
  ] as const
  for (const [log, ms, expected] of cases) {
    const problem = setupProblem({ since: START, now: START + ms, run: lastLiveRun(log) })
    equal(problem && `${problem.code} ${problem.detail}`.trim(), expected)
  }
})

test('at most three tracebacks are kept, a long one with its beginning and its end', () => {
  const frames = Array.from({ length: 19 }, (_, at) => `  Vantoro frame ${at}`)
  const { errors } = lastLiveRun(STARTED + traceback(...frames) + traceback('Vantoro').repeat(3))!
  equal(errors.length, 3)
  deepEqual(errors[0]!.split('\n'), [
    'Traceback (most recent call last):',
    '...',
    ...frames.slice(-12),
  ])
})

test('the Set opened last is no template, and none that Live only took something from', async (t) => {
  const folder = temporaryFolder(t)
  const [song, other, template] = ['Song.ALS', 'Other.als', 'Resources/Core Library/New.als'].map(
    (name) => {
      const path = join(folder, name)
      mkdirSync(dirname(path), { recursive: true })
      writeFileSync(path, '')
      return path
    },
  )
  const loads = (path = ''): string => line(`info: Loading document "${path}"`)
  const opens = (path = ''): string => loads(path) + line('info: Begin ExchangeDocument')
  equal(await setFromLog(opens(song) + loads(other) + opens(template)), song)
  equal(await setFromLog(opens(song) + opens(join(folder, 'Gone.als'))), undefined)
})

test('only the end of a log is read, and a new shorter log from its beginning', async (t) => {
  const folder = temporaryFolder(t)
  writeFileSync(join(folder, 'Log.txt'), `${'x'.repeat(LOG_TAIL)}\n${STARTED}`)
  equal((await logTail(folder))?.length, LOG_TAIL)
  const sizes = await logSizes([folder])
  equal(await runSince(sizes), undefined)
  writeFileSync(join(folder, 'Log.txt'), STARTED)
  equal((await runSince(sizes))?.run.startedMs, START)
})
