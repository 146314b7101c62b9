import { deepEqual, equal } from 'node:assert/strict'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { scrubDetail } from './scrub.ts'
import { watchReports } from './session-reports.ts'
import { Telemetry } from './telemetry.ts'
import type { TelemetryEvent } from './telemetry.ts'

test('nothing private survives the scrub', () => {
  const cases = [
    ['join https://relay.example/r/room#k=key failed', 'join <url> failed'],
    ['no account for ann.b+x@mail.example', 'no account for <email>'],
    [`“A” "B" ‘C’ 'D'`, "'…' '…' '…' '…'"],
    ["couldn't open 'Ann's wedding' now", "couldn't open '…' now"],
    ['open C:\\Users\\Ann\\My Songs\\First dance.als failed', 'open <path> failed'],
    ['/home/ann/First dance.als and\n/Volumes/Drive/Take', '<path>'],
    ['D:\\First dance.als: gone', '<path>: gone'],
    ['a'.repeat(2001), '(a long text)'],
    [`0xdeadbeef ${'a1'.repeat(8)} ${'Zz-'.repeat(8)} 1234567 12 1/4`, '0x… … … … 12 1/4'],
  ]
  for (const [text, expected] of cases) equal(scrubDetail(text!, '/home/ann'), expected)
})

function telemetry(t: TestContext) {
  const reports: TelemetryEvent[][] = []
  const cloud = { status: 200, during: () => {} }
  const fetch = async (_: string, request?: RequestInit): Promise<Response> => {
    reports.push((JSON.parse(request?.body as string) as { events: TelemetryEvent[] }).events)
    cloud.during()
    return new Response(null, { status: cloud.status })
  }
  const computer = {
    clock: new ManualClock(),
    fetch,
    homeDir: '/home/ann',
    dataDir: temporaryFolder(t),
  }
  const start = (): Telemetry => {
    const context = () => ({ app: '1', platform: 'linux', protocol: 1 })
    const made = new Telemetry({ computer, url: () => 'http://cloud', context })
    made.setEnabled(true, 'install')
    return made
  }
  return { reports, cloud, start, clock: computer.clock }
}

const event = (code: string) => ({ kind: 'error', where: 'here', code }) as const

test('what is noted during a send goes with the next one', async (t) => {
  const { reports, cloud, start } = telemetry(t)
  const made = start()
  for (let times = 0; times < 3; times++) made.note(event('a'))
  cloud.during = () => made.note(event('a'))
  await made.flush()
  cloud.during = () => {}
  await made.flush()
  await made.flush()
  deepEqual(
    reports.map(([first]) => first?.count),
    [3, 1],
  )
})

test('400 events wait, 100 go at once, and a refused report is not sent again', async (t) => {
  const { reports, cloud, start } = telemetry(t)
  const made = start()
  for (let number = 0; number <= 400; number++) made.note(event(`e${number}`))
  made.note(event('e399'))
  for (const status of [500, 413, 200, 200, 200, 200]) {
    cloud.status = status
    await made.flush()
  }
  deepEqual(
    reports.map((events) => events[0]?.code),
    ['e0', 'e0', 'e100', 'e200', 'e300'],
  )
  deepEqual([reports[4]?.length, reports[4]?.at(-1)?.count], [100, 2])
})

test('a saved event is dropped after a week', async (t) => {
  const { reports, start, clock } = telemetry(t)
  const made = start()
  made.note(event('old'))
  t.mock.method(clock, 'now', () => new ManualClock().now() + 8 * 86_400_000)
  made.note(event('new'))
  made.saveSync()
  await start().flush()
  deepEqual(
    reports.flat().map(({ code }) => code),
    ['new'],
  )
})

test("a watchdog's report becomes one event for each of its first members", () => {
  const members = Array.from({ length: 12 }, () => ({
    cls: 'Eq8',
    path: 'Mode',
    status: 'differs',
  }))
  const reports = watchReports({ kind: 'stuck', members })
  deepEqual(
    [reports.length, reports[0]?.code, reports[0]?.detail],
    [10, 'stuck:Eq8', 'Mode (differs)'],
  )
  deepEqual(watchReports({ kind: 'sent', members }), [])
})
