import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { test } from 'node:test'
import { thisComputer } from '../live/index.ts'
import { LiveProgramUnknownError, openInLive } from './open-in-live.ts'

async function commandOn(platform: NodeJS.Platform, live: { program?: string; pid?: number }) {
  let command: string[] = []
  await openInLive('/a b.als', live, {
    platform,
    run: async () => ({ code: 0, stdout: ' /Apps/Live Beta.app/Contents/MacOS/Live\n' }),
    spawn: ((cmd: string, args: string[]) => {
      command = [cmd, ...args]
      return spawn(process.execPath, ['--version'], { stdio: 'ignore' })
    }) as typeof spawn,
  })
  return command
}

test('the running Live is the one that is asked', async () => {
  assert.deepEqual(await commandOn('win32', { program: 'C:\\Live.exe' }), [
    'C:\\Live.exe',
    '/a b.als',
  ])
  assert.deepEqual(
    await commandOn('darwin', { program: '/Live.app/Contents/Help.app/Live', pid: 7 }),
    ['open', '-a', '/Live.app', '/a b.als'],
  )
  assert.deepEqual(await commandOn('darwin', { pid: 7 }), [
    'open',
    '-a',
    '/Apps/Live Beta.app',
    '/a b.als',
  ])
})

test("a program that isn't known or doesn't start fails the request", async () => {
  await assert.rejects(commandOn('linux', { program: '/live' }), LiveProgramUnknownError)
  await assert.rejects(commandOn('win32', { pid: 7 }), LiveProgramUnknownError)
  const windows = thisComputer({ platform: 'win32' })
  await assert.rejects(openInLive('/a.als', { program: '/no/such/Live.exe' }, windows), /ENOENT/)
})
