import { equal } from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { noopLogger as log } from '@vantoro/core'
import { AccountManager, FileSecretStore } from '../../app/engine/access/index.ts'
import { thisComputer } from '../../app/engine/live/index.ts'
import { Cloud } from '../../stand-ins/cloud/index.ts'

test('the browser is told the real outcome, and only the right callback counts', async (t) => {
  const [cloud, dataDir] = [new Cloud(), mkdtempSync(join(tmpdir(), 'sign-in-'))]
  const [cloudUrl, computer] = [await cloud.listen(), thisComputer({ dataDir })]
  const secrets = new FileSecretStore(join(dataDir, 'secrets'), computer)
  const account = new AccountManager({ computer, cloudUrl, secrets, log, client: 'desktop' })
  t.after(async () => {
    await account.refresh()
    await Promise.all([account.stop(), cloud.close()])
    rmSync(dataDir, { recursive: true })
  })
  await account.start()
  const submit = (url: string) => fetch(url, { method: 'POST', body: 'email=ann@example.com' })

  const first = await account.flows.signIn()
  equal((await account.flows.signIn()).url, first.url)
  equal((await submit(first.url.replace('state=', 'state=x'))).status, 400)
  const otherChallenge = await submit(first.url.replace('code_challenge=', 'code_challenge=x'))
  equal(otherChallenge.url, `${cloudUrl}/login/failed?reason=expired`)

  equal(
    (await submit((await account.flows.signIn()).url)).url,
    `${cloudUrl}/login/done?then=signup`,
  )
  equal(account.signedIn, false)
  await account.flows.completeSignup('Ann')
  equal(account.view().status, 'signed-in')
})
