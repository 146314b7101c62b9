// The demo's online services in a real browser: signing in both ways, and an invite to a private session.
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { FrameLocator } from 'playwright-core'
import { launchChromium, skip } from '../../packages/relay/src/pages/chromium.testing.ts'
import { startDemo } from '../../stand-ins/demo/demo.ts'

const press = async (app: FrameLocator, ...labels: string[]): Promise<void> => {
  for (const name of labels) await app.getByRole('button', { name, exact: true }).click()
}

async function enter(app: FrameLocator, label: string, text: string): Promise<void> {
  await app.getByLabel(label, { exact: true }).fill(text)
  await app.getByLabel(label, { exact: true }).press('Enter')
}

test(
  'Ann invites Ben to a private session, and he stays in it after new links',
  { skip },
  async (t) => {
    const folder = mkdtempSync(join(tmpdir(), 'vantoro-'))
    const demo = await startDemo(folder)
    t.after(async () => {
      await demo.stop()
      rmSync(folder, { recursive: true })
    })
    await using browser = await launchChromium()
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 } })
    await page.goto(demo.url)
    const windowOf = (name: string) => page.frameLocator(`iframe[title="${name}'s Vantoro"]`)
    const [ann, ben] = [windowOf('Ann'), windowOf('Ben')]

    await press(ben, 'Your name and colour')
    for (const address of ['ben', 'ben@example.com'])
      await enter(ben, 'Your e-mail address', address)
    const mail = await page.getByText('New e-mail').textContent()
    await enter(ben, 'Code', /\d{6}/.exec(mail!)![0])
    await press(ben, 'Accept and sign up')
    await ben.getByText('Signed in as ben@example.com').waitFor()
    await press(ben, 'Done')

    await press(ann, 'Host privately')
    await ann.getByText('In sync').waitFor()
    // The page has no button for this way.
    await page
      .frames()
      .find((frame) => frame.url().startsWith(demo.ann.desktop.url))!
      .evaluate("kestrin.call('account.signIn', {})")
    const signIn = await browser.newPage()
    await signIn.goto(demo.ann.desktop.system.opened.at(-1)!.target)
    await signIn.getByRole('textbox').fill('ann@example.com')
    await signIn.keyboard.press('Enter')
    await signIn.waitForURL('**/login/done?then=signup')
    await signIn.close()
    await press(ann, 'Invite…', 'Accept and sign up')
    await enter(ann, 'Their e-mail address', 'ben@example.com')
    await ann.getByText('Ben is invited.').waitFor()

    await demo.ben.shell.engine.callCore('invites.list')
    await press(ben, 'Open', 'Join session')
    await ben.getByText('In sync').waitFor()
    const link = await ben.getByLabel('Link to this session').inputValue()
    assert.match(link, /\/p\//)
    assert.match(await (await fetch(link)).text(), /^<!doctype html>/i)

    await press(ann, 'Invite…', 'Make new links')
    await ben.getByText('yours was updated').waitFor()
    const fader = (name: string) => page.getByRole('region', { name }).getByLabel('Volume of Bass')
    await fader("Ben's Live").press('End')
    await fader("Ann's Live").and(page.locator('[aria-valuetext="6.0 dB"]')).waitFor()
  },
)
