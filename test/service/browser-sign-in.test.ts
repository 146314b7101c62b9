import { equal } from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { noopLogger as log, systemClock } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { AccountManager, FileSecretStore } from '../../app/engine/access/index.ts'
import { thisComputer } from '../../app/engine/live/index.ts'
import { Cloud } from '../../stand-ins/cloud/index.ts'

const submit = (url: string) => fetch(url, { method: 'POST', body: 'email=ann@example.com' })

async function started(t: TestContext, clock: Clock = systemClock) {
  const [cloud, dataDir] = [new Cloud(), mkdtempSync(join(tmpdir(), 'sign-in-'))]
  const [cloudUrl, computer] = [await cloud.listen(), thisComputer({ dataDir, clock })]
  const secrets = new FileSecretStore(join(dataDir, 'secrets'), computer)
  const account = new AccountManager({ computer, cloudUrl, secrets, log, client: 'desktop' })
  t.after(async () => {
    await account.refresh()
    await Promise.all([account.stop(), cloud.close()])
    rmSync(dataDir, { recursive: true })
  })
  await account.start()
  return { account, cloud, cloudUrl, secrets }
}

test('the browser is told the real outcome, and only the right callback counts', async (t) => {
  const { account, cloudUrl } = await started(t)
  const first = await account.signIn()
  equal((await account.signIn()).url, first.url)
  equal((await submit(first.url.replace('state=', 'state=x'))).status, 400)
  const otherChallenge = await submit(first.url.replace('code_challenge=', 'code_challenge=x'))
  equal(otherChallenge.url, `${cloudUrl}/login/failed?reason=expired`)

  equal((await submit((await account.signIn()).url)).url, `${cloudUrl}/login/done?then=signup`)
  equal(account.signedIn, false)
  await account.completeSignup('Ann')
  equal(account.view().status, 'signed-in')
})

test('a sign-in that hangs after the callback never sends the browser to the page of success', async (t) => {
  const clock = new ManualClock()
  const { account, cloud, cloudUrl, secrets } = await started(t, clock)
  cloud.accounts.now = () => clock.now()
  cloud.accounts.users.add({ id: 'ann', name: 'Ann', email: 'ann@example.com', accepted: '1' })
  const hangs: [wait: string, at: (hang: () => Promise<never>) => void][] = [
    // The exchange runs into its own limit.
    ['20 s', (hang) => (cloud.accounts.delay = hang)],
    // The key store has none.
    ['25 s', (hang) => t.mock.method(secrets, 'set', hang)],
  ]
  for (const [wait, at] of hangs) {
    const reached = Promise.withResolvers<void>()
    at(() => (reached.resolve(), new Promise(() => {})))
    const page = submit((await account.signIn()).url)
    await reached.promise
    cloud.accounts.delay = undefined
    clock.run(wait)
    equal((await page).url, `${cloudUrl}/login/failed`)
  }
})
