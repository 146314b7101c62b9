/*
 * Runs the Updater against a fake driver and a clock that moves only when a test tells it to, so
 * hours of waiting pass at once. A helper builds and starts an updater with harmless defaults,
 * notes the minute of each check, and lets a test replace parts of the driver or the options. The
 * tests then advance the clock, sometimes settle a promise they held back, and compare the
 * minutes, the number of downloads or the published state with what the timing rules give.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { pause } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import type { UpdateDriver } from '../shell/index.ts'
import { maker } from './releases.testing.ts'
import { parseUpdateKeys } from './signatures.ts'
import type { UpdaterOptions } from './updater-options.ts'
import { Updater } from './updater.ts'

const ours = maker()
const manifest = ours.release('2.0.0', 'darwin')

/** `checks` are the minutes at which the feed was asked. */
function started(driver: Partial<UpdateDriver>, options: Partial<UpdaterOptions> = {}) {
  const clock = new ManualClock()
  const checks: number[] = []
  const nothing = (): void => {}
  const updater = new Updater({
    driver: {
      configure: nothing,
      download: async () => ['file'],
      cancelDownload: nothing,
      setInstallOnQuit: nothing,
      install: async () => {},
      ...driver,
      // This stands after the spread so that a test's own check is still counted; it is called
      // from inside.
      async check() {
        checks.push(clock.monotonic() / 60_000)
        return driver.check ? driver.check() : { available: true, manifest }
      },
    },
    feedUrl: 'https://feed.example',
    keys: parseUpdateKeys(ours.key),
    os: 'darwin',
    currentVersion: '1.0.0',
    preferences: { channel: 'stable', automatic: true },
    log: { debug: nothing, info: nothing, warn: nothing, error: nothing },
    clock,
    // The middle of the range makes the spread factor 0.9 + 0.2 * 0.5 = 1, so regular checks are
    // exactly 240 minutes apart.
    random: () => 0.5,
    onState: nothing,
    canRestartQuietly: () => false,
    beforeRestart: async () => {},
    // By default the hash is the manifest's own file entry, so a download verifies without a real
    // file.
    hash: async () => manifest.files[0]!,
    timing: { firstCheckMs: 0 },
    ...options,
  })
  updater.start()
  return { updater, clock, checks }
}

test('failed checks back off', async () => {
  const { updater, clock, checks } = started({
    check: () => Promise.reject(new Error('ENOTFOUND')),
  })
  await clock.runAsync('171 min')
  // The gaps are 5, 15, 30 and 60 minutes, and then the last one repeats.
  assert.deepEqual(checks, [0, 5, 20, 50, 110, 170])
  assert.match(updater.current.error!, /Is this computer online/)
})

test('an installer that never matches its manifest is downloaded ever more rarely', async () => {
  let downloads = 0
  const { updater, clock } = started(
    { download: async () => [`file ${++downloads}`] },
    { hash: async () => ({ sha512: 'another', size: 1 }) },
  )
  await clock.runAsync('48 h')
  // Downloads begin at minutes 0, 5, 20, 50 and 110. The fifth mismatch sets a wait of 24 hours,
  // so the sixth comes at minute 1550 and a seventh would be due at 2990, after the 48 hours
  // (2880).
  assert.equal(downloads, 6)
  assert.match(updater.current.error!, /doesn't match what Vantoro published/)
})

test('after a bad line the update comes within an hour, and at once when the person asks', async () => {
  for (const asks of [false, true]) {
    let lineIsGood = false
    const download = async (): Promise<string[]> => {
      if (!lineIsGood) throw new Error('net::ERR_CONNECTION_RESET')
      return ['file']
    }
    const { updater, clock } = started({ download })
    await clock.runAsync('175 min')
    lineIsGood = true
    if (asks) await updater.check(true)
    // Attempts failed at 0, 5, 20, 50, 110 and 170, so the next is due at 230, within the hour
    // that follows minute 175. A manual check ignores that wait.
    await clock.runAsync(asks ? '1 s' : '1 h')
    assert.equal(updater.readyVersion, '2.0.0')
  }
})

test('without room on the disk the next check comes after 5 minutes', async () => {
  const { updater, clock, checks } = started({}, { room: async () => false })
  await clock.runAsync('11 min')
  assert.deepEqual(checks, [0, 5, 10])
  assert.match(updater.current.error!, /isn't room .* \(1 MB\)/)
})

test('a check that falls into a download comes again', async () => {
  const download = Promise.withResolvers<string[]>()
  const { updater, clock, checks } = started({ download: () => download.promise })
  await clock.runAsync('242 min')
  download.resolve(['file'])
  await clock.runAsync('5 min')
  // The check due at 240 finds the download still running and is put off by 5 minutes.
  assert.deepEqual([checks, updater.readyVersion], [[0, 245], '2.0.0'])
})

test("a change of channel discards the old channel's answer and asks the new one", async () => {
  const old = Promise.withResolvers<{ available: boolean; manifest: unknown }>()
  const answers = [old.promise, Promise.resolve({ available: false, manifest: null })]
  const { updater, clock, checks } = started({ check: () => answers.shift()! })
  await clock.runAsync('1 min')
  // The first check is still unanswered here, so the one that setPreferences asks for returns at
  // once; the new channel is asked when the old answer arrives.
  updater.setPreferences({ channel: 'beta', automatic: true })
  old.resolve({ available: true, manifest })
  await clock.runAsync('1 min')
  assert.deepEqual([checks, updater.current.status], [[0, 1], 'idle'])
})

test('progress is published every 250 ms, and at its end', async () => {
  const shown: number[] = []
  const { clock } = started(
    {
      async download(onProgress) {
        for (const percent of [10, 20, 30, 40, 101]) {
          onProgress({ percent, transferred: 0, total: 0, bytesPerSecond: 0 })
          await pause(clock, 100)
        }
        return ['file']
      },
    },
    { onState: ({ progress }) => progress && shown.push(progress.percent) },
  )
  await clock.runAsync('1 s')
  // The 0 is published before the download begins. Reports come at 0, 100, 200, 300 and 400 ms: 20
  // and 30 are too soon after 10, while 101 passes because it is at least 100, and is clamped.
  assert.deepEqual(shown, [0, 10, 40, 100])
})
