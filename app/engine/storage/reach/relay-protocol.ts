import { PROTOCOL_VERSION } from '@vantoro/core'

/** Fails when this app and the relay can't share a session. Relays that don't say speak the first protocol. */
export function checkRelayProtocol(url: string, protocol = 1): void {
  if (protocol === PROTOCOL_VERSION) return
  throw new Error(
    protocol < PROTOCOL_VERSION
      ? `The session server at ${url} runs an older Vantoro. Update Vantoro on the computer that runs it, or stop it there so this computer can start a new one.`
      : `The session server at ${url} runs a newer Vantoro. Update Vantoro on this computer (Settings › Updates), then try again.`,
  )
}
