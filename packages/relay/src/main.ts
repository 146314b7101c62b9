#!/usr/bin/env node
// The program kestrin-relay: a relay of its own, for friends.
import { HelpRequested, type RelayConfig, loadConfig } from './config.ts'
import { RELAY_HELP } from './help.ts'
import { startRelay } from './relay.ts'

function readConfig(): RelayConfig | null {
  try {
    return loadConfig()
  } catch (error) {
    if (error instanceof HelpRequested) process.stdout.write(RELAY_HELP)
    else fail(error)
    return null
  }
}

function fail(error: unknown): void {
  const { code, port } = error as { code?: string; port?: number }
  const reason = error instanceof Error ? error.message : error
  console.error(
    code === 'EADDRINUSE'
      ? `Another program uses port ${port}: end it, or choose another port with --port.`
      : reason,
  )
  process.exitCode = 1
}

async function run(config: RelayConfig): Promise<void> {
  const relay = await startRelay(config)
  const addresses = relay.urls.join(' or ')
  const isLocal = !config.publicUrl && /^(?:127\.|localhost$|::1$)/.test(config.host)
  relay.log.info(
    isLocal
      ? `Only this computer reaches this relay, at ${addresses}`
      : `Friends reach this relay at ${addresses}`,
  )
  // Ctrl+C may arrive twice, from the terminal and from npm: the second changes nothing.
  const stop = (): void => void relay.close().catch(fail)
  process.on('SIGINT', stop).on('SIGTERM', stop)
}

const config = readConfig()
if (typeof AsyncDisposableStack === 'undefined')
  fail(`The relay needs Node 24 or later: this is ${process.version}.`)
else if (config) await run(config).catch(fail)
