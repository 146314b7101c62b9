// Sign-in in the system's browser: an authorization code with PKCE, brought back to a loopback port.
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Computer } from '../../live/index.ts'

const SIGN_IN_MS = 600_000
/** Longer than the code exchange may take, so that the browser learns its real outcome. */
const HOLD_MS = 25_000
const FOREIGN_LINK = "This sign-in link doesn't belong to this Vantoro. Start again from the app."

export interface SignInCallback {
  code: string
  verifier: string
  redirectUri: string
  /** Sends the waiting browser to the page of the outcome. */
  respond(ok: boolean, reason?: string): void
}

/**
 * result settles once: with the callback, or with an error on timeout or cancel.
 */
export interface BrowserSignIn {
  url: string
  result: Promise<SignInCallback>
  cancel(): void
}

/**
 * 48 random bytes give a verifier of 64 characters. The challenge is the hash of that text, not of
 * the raw bytes; the verifier itself stays here until the code is exchanged.
 */
export function newPkce({ randomBytes }: Pick<Computer, 'randomBytes'>) {
  const verifier = randomBytes(48).toString('base64url')
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') }
}

function outcomePage(ok: boolean, reason: string | undefined): string {
  if (ok) return reason === 'signup' ? '/login/done?then=signup' : '/login/done'
  return reason ? `/login/failed?reason=${encodeURIComponent(reason)}` : '/login/failed'
}

const refuse = (response: ServerResponse, status: number, text: string): void =>
  void response.writeHead(status, { 'Content-Type': 'text/plain' }).end(text)

export async function startSignIn(
  cloudUrl: string,
  device: string,
  method: string | undefined,
  computer: Pick<Computer, 'clock' | 'randomBytes'>,
): Promise<BrowserSignIn> {
  const { clock } = computer
  const { verifier, challenge } = newPkce(computer)
  // Sent along with the page's address and expected back in the callback, which ties the callback
  // to this very start.
  const state = computer.randomBytes(24).toString('base64url')
  const server = createServer()
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const redirectUri = `http://127.0.0.1:${(server.address() as AddressInfo).port}/callback`
  const result = Promise.withResolvers<SignInCallback>()
  // The browser's request, left unanswered from the accepted callback until the outcome is known.
  let held: ServerResponse | undefined
  let cancelTimer = clock.after(
    SIGN_IN_MS,
    () => fail('Signing in took too long. Try again.'),
    true,
  )

  function close(): void {
    // close() alone would wait for connections that the browser keeps open.
    server.close().closeAllConnections()
  }

  function respond(ok: boolean, reason?: string): void {
    cancelTimer()
    // No browser is waiting, or it has gone, so there is nobody to redirect.
    if (!held || held.destroyed) return close()
    // The outcome was already sent; a later call, such as a cancel, changes nothing.
    if (held.headersSent) return
    const headers = { Location: cloudUrl + outcomePage(ok, reason), 'Cache-Control': 'no-store' }
    // The server closes only when this response is done, or the redirect could be cut off.
    held.once('close', close).writeHead(302, headers).end()
  }

  function fail(why: string): void {
    // Has no effect once the callback has resolved the result; then only the browser hears of the
    // failure.
    result.reject(new Error(why))
    respond(false)
  }

  server.on('request', (request, response) => {
    const url = URL.parse(request.url ?? '', redirectUri)
    // After one accepted callback, further requests get 404, so a code is taken once.
    if (held || url?.pathname !== '/callback') return refuse(response, 404, 'Not found')
    const code = url.searchParams.get('code')
    // A wrong state is refused without ending the wait, so the real callback can still arrive.
    if (!code || url.searchParams.get('state') !== state) return refuse(response, 400, FOREIGN_LINK)
    held = response
    cancelTimer()
    // Replaces the long limit: if no outcome comes in 25 seconds, the browser gets the failure
    // page.
    cancelTimer = clock.after(HOLD_MS, () => respond(false), true)
    result.resolve({ code, verifier, redirectUri, respond })
  })

  const query = new URLSearchParams({
    redirect_uri: redirectUri,
    state,
    code_challenge: challenge,
    code_challenge_method: 'S256',
    device,
    ...(method && { method }),
  })
  return {
    url: `${cloudUrl}/login?${query.toString()}`,
    result: result.promise,
    cancel: () => fail('Signing in was canceled.'),
  }
}
