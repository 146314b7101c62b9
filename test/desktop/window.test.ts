// The window's page in all its states, in the smallest window. With SCREENSHOTS naming a folder, each
// state is also saved there as a picture, in that window and in one of the default size.
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import { temporaryFolder } from '../../app/engine/temporary-folder.testing.ts'
import { appState } from '../../app/main/shell/states.testing.ts'
import { launchChromium, skip } from '../../packages/relay/src/pages/chromium.testing.ts'
import { buildPages } from '../../scripts/build-pages.ts'
import { WINDOW_STATES } from './window-states.ts'

const SMALLEST = { width: 420, height: 560 }
const DEFAULT = { width: 1120, height: 740 }

/** A bridge that publishes the state in the page's address and keeps the calls. */
const BRIDGE = `
  const { state, check } = JSON.parse(new URLSearchParams(location.search).get('case'))
  window.calls = []
  window.kestrin = {
    platform: 'linux',
    titleBarOverlay: false,
    onState: (listener) => state && listener(state),
    call: async (name, params) => {
      calls.push(params ? [name, params] : [name])
      return name === 'session.check' ? check : { ok: true }
    },
  }`

test(
  'every state fits the smallest window, and its buttons work by keyboard',
  { skip },
  async (t) => {
    const built = await buildPages(temporaryFolder(t))
    await using browser = await launchChromium()
    const page = await browser.newPage({ viewport: SMALLEST })
    const errors: unknown[] = []
    page.on('pageerror', (error) => errors.push(error))
    await page.addInitScript(BRIDGE)
    await page.route('**', (route) =>
      route.fulfill({ path: join(built.window, new URL(route.request().url()).pathname) }),
    )

    async function screenshots(name: string): Promise<void> {
      const folder = process.env.SCREENSHOTS
      for (const size of folder ? [DEFAULT, SMALLEST] : []) {
        await page.setViewportSize(size)
        await page.screenshot({
          path: join(folder!, `${name}-${size.width}.png`),
          animations: 'disabled',
        })
      }
    }

    for (const [name, { state, shows, check, press = [], calls }] of Object.entries(
      WINDOW_STATES,
    )) {
      const given = JSON.stringify({ state: state && appState(state), check })
      await page.goto(`http://127.0.0.1/index.html?case=${encodeURIComponent(given)}`)
      await page.getByText(shows).first().waitFor()
      const control = (label: string) =>
        (['button', 'switch', 'radio'] as const)
          .map((role) => page.getByRole(role, { name: label, exact: true }))
          .reduce((one, other) => one.or(other))
      for (const label of press.slice(0, -1)) await control(label).press('Space')
      await screenshots(name)
      const overflow = `Array.from(document.querySelectorAll('html, main, dialog'))
      .some((box) => box.scrollWidth > box.clientWidth)`
      assert.equal(await page.evaluate(overflow), false, `${name} is too wide`)
      if (!calls) continue
      await control(press.at(-1)!).press('Space')
      assert.deepEqual(await page.evaluate('calls.at(-1)'), calls, name)
    }
    assert.deepEqual(errors, [])
  },
)
