// Lending from end to end: a real relay, engines and render programs as processes, and a real browser.
import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { eventually } from '@vantoro/core/testing'
import { launchChromium, skip } from '../../packages/relay/src/pages/chromium.testing.ts'
import { startDemo } from '../../stand-ins/demo/demo.ts'
import { NEEDS_SHELL } from '../render/studio.testing.ts'

const WHITE_PIXELS = `document.querySelector('canvas').getContext('2d').getImageData(0, 0, 320, 1)
  .data.filter((red, i) => i % 4 === 0 && red === 255).length`
/** Keeps the loudest sample that the page plays. */
const LISTENER = `window.peak = 0
  const { start } = AudioBufferSourceNode.prototype
  AudioBufferSourceNode.prototype.start = function (at) {
    window.peak = Math.max(window.peak, ...this.buffer.getChannelData(1))
    start.call(this, at)
  }`

test(
  "Ben turns and hears Ann's plug-in in his window, and the session gets its state",
  { skip: skip || NEEDS_SHELL.skip },
  async (t) => {
    const folder = mkdtempSync(join(tmpdir(), 'vantoro-'))
    const demo = await startDemo(folder, { lending: true })
    t.after(async () => {
      await demo.stop()
      rmSync(folder, { recursive: true })
    })
    await using browser = await launchChromium()
    const [ann, ben] = [await browser.newPage(), await browser.newPage()]
    const errors: unknown[] = []
    await ben.addInitScript(LISTENER)
    for (const [page, { desktop }] of [
      [ann, demo.ann],
      [ben, demo.ben],
    ] as const) {
      page.setDefaultTimeout(90_000)
      page.on('pageerror', (error) => errors.push(error))
      await page.goto(desktop.url)
      await page
        .getByText(/^Live \d/)
        .first()
        .waitFor()
    }
    const until = (holds: () => unknown): Promise<void> =>
      eventually(t, () => (deepEqual(errors, []), holds()), 50)
    const button = (page: typeof ann, name: string) =>
      page.getByRole('button', { name, exact: true })

    await demo.ann.shell.engine.callCore('session.host')
    const link = await ann.getByLabel('Link to this session').inputValue()
    await demo.ben.shell.engine.callCore('session.join', { link })
    await button(ben, 'Ask Ann').click()
    await button(ann, 'Lend my plug-ins').click()

    const canvas = ben.locator('canvas')
    await canvas.waitFor()
    await until(async () => (await ben.evaluate(WHITE_PIXELS)) === 320)
    await canvas.click({ position: { x: 80, y: 10 } })
    await until(async () => (await ben.evaluate(WHITE_PIXELS)) === 80)
    await button(ben, 'A').click({ delay: 300 })
    await until(() => ben.evaluate('peak > 0.05 && peak < 0.2'))
    if (process.env.SCREENSHOTS)
      await ben.screenshot({ path: join(process.env.SCREENSHOTS, 'lending.png') })

    await ben.reload()
    await canvas.waitFor()
    await until(async () => (await ben.evaluate(WHITE_PIXELS)) === 80)
    await until(() => demo.ben.shell.engine.state?.session?.lend?.plugins[0]?.borrow?.states)
    deepEqual(errors, [])
  },
)
