// The invite page in a real browser, where one is installed: its policy allows exactly the script
// that it carries, and only a browser can tell.
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { setTimeout } from 'node:timers/promises'
import type { Browser, Page } from 'playwright-core'
import { startRelay, testConfig } from '../index.ts'
import { launchChromium, skip } from './chromium.testing.ts'
import { PAGE_CSP } from './page.ts'

const KEY = 'kR3-_x'.repeat(4)
const HEADING = 'Join this session in Vantoro'
const PHONE = { width: 375, height: 700 }

const logged: string[] = []
const log = (message: string, fields?: object): void => {
  logged.push(message + JSON.stringify(fields))
}
const relay = await startRelay(testConfig({ siteUrl: 'https://music.example/"a&b' }), {
  logger: { debug: log, info: log, warn: log, error: log },
})
after(() => relay.close())

/** What a visitor sees, and where the page sends the browser. */
async function visit(browser: Browser, path: string, colorScheme: 'light' | 'dark' = 'light') {
  const page = await browser.newPage({ viewport: PHONE, colorScheme })
  await page.addInitScript(`
    window.visited = []
    navigation.addEventListener('navigate', (event) => visited.push(event.destination.url))
    addEventListener('securitypolicyviolation', (event) => visited.push(event.violatedDirective))`)
  // The app link interrupts the navigation, so "load" may never be reported.
  await page.goto(relay.url + path, { waitUntil: 'commit' })
  // Not from within: the page's policy lets nothing be evaluated later.
  while ((await page.evaluate('document.readyState')) !== 'complete') await setTimeout(20)
  return { page, visited: await page.evaluate<string[]>('visited') }
}

const shown = (page: Page) => page.locator('h1:visible, p:visible').allInnerTexts()

test(
  'an invite link is handed to the app, with its key after "#" or in the query',
  { skip },
  async () => {
    await using browser = await launchChromium()
    const link = `${relay.url}/r/amber-chord-417#k=${KEY}`
    const appLink = `kestrin://join#l=${Buffer.from(link).toString('base64url')}`
    const room = '/r/amber-chord-417'
    for (const path of [`${room}#k=${KEY}`, `${room}/#a=1&k=${KEY}&b=2`, `${room}?k=${KEY}`]) {
      const { page, visited } = await visit(browser, path)
      assert.deepEqual(visited, [appLink])
      const open = page.getByRole('link', { name: 'Open Vantoro' })
      assert.equal(await open.getAttribute('href'), appLink)
      assert.deepEqual((await shown(page)).slice(0, 2), [HEADING, 'Open Vantoro'])
      const { width, height } = (await open.boundingBox())!
      assert.ok(width > 300 && height > 44, 'a thumb hits the button')
      assert.equal(await page.evaluate('document.documentElement.scrollWidth'), PHONE.width)
    }
  },
)

/** How a colour of CSS looks: 0 is black, 1 is white. */
function brightness(color: string): number {
  const [red = 0, green = 0, blue = 0] = color.match(/\d+/g)!.map(Number)
  return (0.3 * red + 0.6 * green + 0.1 * blue) / 255
}

test('a page is dark where the system is, with every text readable', { skip }, async () => {
  await using browser = await launchChromium()
  for (const colorScheme of ['light', 'dark'] as const) {
    const { page } = await visit(browser, '/r/amber-chord-417', colorScheme)
    const pairs = await page.evaluate<[string, string][]>(`
      Array.from(document.querySelectorAll('body, body :is(h1, p, a, code)'), (element) => {
        let behind = element
        while (getComputedStyle(behind).backgroundColor === 'rgba(0, 0, 0, 0)') behind = behind.parentElement
        return [getComputedStyle(element).color, getComputedStyle(behind).backgroundColor]
      })`)
    assert.equal(brightness(pairs[0]![1]) < 0.5, colorScheme === 'dark')
    for (const [text, behind] of pairs)
      assert.ok(Math.abs(brightness(text) - brightness(behind)) > 0.5, `${text} on ${behind}`)
  }
})

test('a link without its key says so and opens nothing', { skip }, async () => {
  await using browser = await launchChromium()
  const { page, visited } = await visit(browser, '/r/amber-chord-417?token=abc#key=abc')
  assert.deepEqual(visited, [])
  const [heading, missing, ...help] = await shown(page)
  assert.equal(heading, HEADING)
  assert.match(missing!, /^This link is missing its key, the part after #\./)
  assert.equal(help.length, 2)
})

test('pages are sent whole, escaped, and to readers only', async () => {
  const home = await fetch(relay.url)
  const html = await home.text()
  assert.match(html, /<a href="https:\/\/music\.example\/&quot;a&amp;b\/">Download it<\/a>/)
  assert.equal(home.headers.get('content-security-policy'), PAGE_CSP)
  const head = await fetch(relay.url, { method: 'HEAD' })
  assert.equal(head.headers.get('content-length'), String(Buffer.byteLength(html)))
  assert.equal((await fetch(relay.url, { method: 'POST' })).status, 405)
  assert.equal((await fetch(`${relay.url}/r/Amber`)).status, 404)
})

test('a key in the query stays out of the log', async () => {
  await fetch(`${relay.url}/r/amber-chord-417?k=${KEY}`)
  assert.ok(logged.some((line) => line.includes('/r/amber-chord-417')))
  assert.ok(!logged.some((line) => line.includes(KEY)))
})
