// What a newcomer does: the program of `npm start`, its real engines, and a real browser.
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { temporaryFolder } from '../../app/engine/temporary-folder.testing.ts'
import { SOURCE_ROOT } from '../../app/main/shell/index.ts'
import { launchChromium, skip } from '../../packages/relay/src/pages/chromium.testing.ts'

const HOSTILE_NAME = '<img src=x onerror=alert(1)>'

function musician(page: Page, name: string) {
  const app = page.frameLocator(`iframe[title="${name}'s Vantoro"]`)
  const live = page.getByRole('region', { name: `${name}'s Live` })
  return {
    app,
    live,
    press: (label: string) => app.getByRole('button', { name: label, exact: true }).click(),
    reads: (text: RegExp | string) =>
      app.getByRole('region', { name: 'Activity' }).getByText(text).first().waitFor(),
    fader: (track: string) => live.getByRole('slider', { name: `Volume of ${track}` }),
    faderAt: (track: string, level: string) =>
      live.locator(`[aria-label="Volume of ${track}"][aria-valuetext="${level}"]`).waitFor(),
  }
}

const posixOnly = process.platform === 'win32' && 'Ctrl+C is sent to a process group'

test(
  'Ann hosts, Ben joins, their edits cross, and Ctrl+C ends it all',
  { skip: skip || posixOnly },
  async (t) => {
    const home = temporaryFolder(t)
    const demo = spawn(process.execPath, [join(SOURCE_ROOT, 'stand-ins/demo/main.ts')], {
      env: { ...process.env, HOME: home, KESTRIN_HOME: join(home, 'own') },
      stdio: ['ignore', 'pipe', 'inherit'],
      detached: true,
    })
    // The engines share its output, so this is the end of them too.
    const ended = once(demo, 'close')
    t.after(async () => {
      if (demo.exitCode === null) process.kill(-demo.pid!, 'SIGKILL')
      await ended
      rmSync(join(SOURCE_ROOT, '.demo', String(demo.pid)), { recursive: true, force: true })
    })
    const url = new Promise<string>((resolve, reject) => {
      createInterface(demo.stdout).on(
        'line',
        (line) => line.includes('http') && resolve(line.trim()),
      )
      void ended.then(() => reject(new Error('the demo ended without an address')))
    })
    await using browser = await launchChromium()
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 } })
    const errors: unknown[] = []
    page.on('pageerror', (error) => errors.push(error))
    await page.goto(await url)
    const [ann, ben] = [musician(page, 'Ann'), musician(page, 'Ben')]

    await ann.press('Host session')
    await ann.app.getByText('In sync').waitFor()
    await ann.press('Copy invite link')
    await ann.app.getByText('Copied').waitFor()
    await ben.app.getByLabel('Invite link').press('ControlOrMeta+V')
    await ben.app.getByText('With Ann').waitFor()
    await page.keyboard.press('Enter')
    await ben.faderAt('Bass', '−2.8 dB')
    await page.locator('.steps [aria-current]', { hasText: 'Move a fader' }).waitFor()

    await ann.fader('Bass').press('End')
    await ben.faderAt('Bass', '6.0 dB')
    await ben.reads('Ann changed the volume of track “Bass”')
    await ann.press('Undo')
    await ben.faderAt('Bass', '−2.8 dB')

    await ann.live.getByTitle('Launch').first().click()
    await ann.live.locator('.clip[aria-pressed="true"]').waitFor()
    await ann.live.getByRole('button', { name: 'Stop' }).click()

    await ben.press('Your name and colour')
    await ben.app.getByRole('textbox', { name: 'Your name' }).fill(HOSTILE_NAME)
    await ben.press('Done')
    await ann.app.getByRole('region', { name: 'People' }).getByText(HOSTILE_NAME).waitFor()
    await ben.live.getByRole('button', { name: 'Add track' }).press('Enter')
    await ben.live.getByLabel('Name of 5-MIDI').click()
    await page.keyboard.type('Lead')
    await page.keyboard.press('Enter')
    await ann.fader('Lead').waitFor()
    await ann.reads(HOSTILE_NAME)
    assert.equal(await ann.app.locator('img').count(), 0)

    await ben.press('Leave')
    await ben.press('Leave session')
    await ben.app.getByRole('region', { name: 'Recent sessions' }).waitFor()
    await ann.reads('left the session')

    await ben.live.getByRole('button', { name: 'Add track' }).press('Enter')
    const [list, added] = [ben.live.getByRole('list'), ben.live.getByLabel('Name of 6-MIDI')]
    const [shown, row] = [await list.boundingBox(), await added.boundingBox()]
    assert.ok(row!.y + row!.height <= shown!.y + shown!.height, 'the new track is in view')
    await ben.app.getByRole('button', { name: /^Open / }).click()
    await ben.reads('You joined')
    await ann.fader('6-MIDI').waitFor()

    await ben.press('Leave')
    await ben.press('Leave session')
    await ben.press('Start a new one')
    await page
      .getByLabel("Ben's computer")
      .getByText(/: In sync$/)
      .waitFor()
    await page.locator('.steps [aria-current]', { hasText: 'Ben joins' }).waitFor()

    process.kill(-demo.pid!, 'SIGINT')
    assert.deepEqual(await ended, [0, null])
    await page.getByText('The demo has ended').waitFor()
    assert.deepEqual([readdirSync(home), errors], [[], []])
  },
)
