import { deepEqual, equal, rejects } from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { LogFile, thisComputer } from '../../live/index.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import type { MessageFromEngine } from '../types/index.ts'
import { Engine } from './engine.ts'
import type { ParentPort } from './parent-port.ts'
import { ParentSecrets } from './parent-secrets.ts'

test('after a failed start the engine still answers, and stops with code 0', async (t) => {
  const homeDir = temporaryFolder(t)
  writeFileSync(join(homeDir, '.kestrin'), 'a file in the place of the data folder')
  const computer = thisComputer({ homeDir, env: {} })
  const posted: MessageFromEngine[] = []
  const [answered, exited] = [Promise.withResolvers<unknown>(), Promise.withResolvers<number>()]
  let send = (_: unknown): void => {}
  const port: ParentPort = {
    post: (message) => {
      if (message.t === 'secret') send({ t: 'secret-result', id: message.id, ok: true })
      else if (message.t === 'result') answered.resolve(message)
      else posted.push(message)
    },
    postLast: async (message) => void posted.push(message),
    listen: (onMessage) => (send = onMessage),
  }
  await new Engine({
    computer,
    port,
    logFile: new LogFile(homeDir, computer),
    exit: exited.resolve,
  }).run()
  equal(posted.at(-1)?.t, 'fatal')
  send({ t: 'call', id: 1, name: 'session.undo' })
  deepEqual(await answered.promise, {
    t: 'result',
    id: 1,
    ok: false,
    message: "You're not in a session.",
  })
  send({ t: 'stop' })
  deepEqual([await exited.promise, posted.at(-1)], [0, { t: 'stopped' }])
})

test('each secret request is settled by the answer with its id', async () => {
  const posted: MessageFromEngine[] = []
  const secrets = new ParentSecrets({ post: (message) => posted.push(message) })
  const [found, missing, stored] = [secrets.get('a'), secrets.get('b'), secrets.set('c', 'value')]
  deepEqual(posted[2], { t: 'secret', id: 3, op: 'set', name: 'c', value: 'value' })
  for (const answer of [
    { id: 3, ok: 1 },
    { id: 2, ok: true },
    { id: 1, ok: true, value: 'x' },
    { id: 1 },
  ])
    secrets.settle(answer)
  await rejects(stored, /secret store failed/)
  deepEqual([await found, await missing], ['x', null])
})
