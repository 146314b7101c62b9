// Runs before every npm script, on whatever Node the machine has: installs the dependencies (and
// with them the Node that everything else runs on) when they are missing or older than the lock.
import { spawnSync } from 'node:child_process'
import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

const root = fileURLToPath(new URL('..', import.meta.url))
const lock = join(root, 'package-lock.json')
const installed = join(root, 'node_modules', '.package-lock.json')

if (!existsSync(installed) || statSync(installed).mtimeMs < statSync(lock).mtimeMs) {
  console.log('Installing what Vantoro needs…')
  const npm = process.env.npm_execpath
  // Without a network, npm would otherwise say so only after more than a minute.
  const retries = '--fetch-retry-maxtimeout=10000'
  const args = ['ci', '--no-audit', '--no-fund', '--loglevel=error', retries]
  const run = npm
    ? spawnSync(process.execPath, [npm, ...args], { cwd: root, stdio: 'inherit' })
    : spawnSync('npm', args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' })
  if (run.status !== 0) {
    console.error('The installation failed. Is the npm registry within reach?')
    process.exit(run.status ?? 1)
  }
}
