// The window's pages in an ordinary browser: its requests become those of the app's own scheme, and a
// WebSocket carries the window's channels.
import type { IncomingMessage } from 'node:http'
import { messageOf } from '@vantoro/core'
import type { WebSocket } from 'ws'
import type { PageRules, Pages, WindowOptions } from '../../app/main/shell/index.ts'
import { fileResponse } from './loopback-site.ts'
import { StandInWindow } from './window.ts'
import { decode, encode } from './wire.ts'
import type { ToDesktop } from './wire.ts'

/**
 * Answers a browser's requests with the app's own pages and relays the window's channels. The app
 * registers a scheme, then serves it with a handler, and creates a window. From then on a
 * requested path is rebuilt on the origin of the window's address and goes to the scheme's
 * handler, while a socket's messages pass through `received` to the channel handlers. Pushes go
 * the other way, from the window's events to the sockets in `browsers`.
 */
const PRELOAD = '/.preload.js'

type Handler = (from: string | null, ...args: unknown[]) => Promise<unknown>

export class StandInPages implements Pages {
  readonly fileResponse = fileResponse
  window: StandInWindow | undefined
  /** A browser can't be held to them; tests ask them. */
  rules: PageRules | undefined
  private readonly privileged = new Set<string>()
  /**
   * Keys keep the colon, because `URL.protocol` has it: the scheme `demo` is stored as `demo:`.
   */
  private readonly schemes = new Map<string, (request: Request) => Promise<Response>>()
  private readonly handlers = new Map<string, Handler>()
  private readonly browsers = new Set<WebSocket>()
  private readonly platform: string
  private readonly preloadScript: string

  constructor(platform: string, preloadScript: string) {
    this.platform = platform
    this.preloadScript = preloadScript
  }

  registerScheme(scheme: string): void {
    this.privileged.add(scheme)
  }

  serve(scheme: string, handler: (request: Request) => Promise<Response>): void {
    // `registerScheme` has to come first for each scheme.
    if (!this.privileged.has(scheme)) throw new Error(`the scheme ${scheme} wasn't registered`)
    this.schemes.set(`${scheme}:`, handler)
  }

  lockDown(rules: PageRules): void {
    this.rules = rules
  }

  handle(channel: string, handler: Handler): void {
    this.handlers.set(channel, handler)
  }

  createWindow(options: WindowOptions): StandInWindow {
    this.window = new StandInWindow(options)
    // `browsers` is read at each push, so a page that connects later gets the pushes from then on,
    // and one sent while no page is connected is lost.
    this.window.events.on('push', (channel, value) => {
      for (const browser of this.browsers) browser.send(encode({ t: 'push', channel, value }))
    })
    return this.window
  }

  /** What a page gets for this address. */
  async fetch(url: string, init?: RequestInit): Promise<Response> {
    const handler = this.schemes.get(new URL(url).protocol)
    if (!handler) throw new Error(`nothing serves ${url}`)
    return handler(new Request(url, init))
  }

  /** What a page at the address `from` gets on a channel. */
  async invoke(from: string | null, channel: string, ...args: unknown[]): Promise<unknown> {
    const handler = this.handlers.get(channel)
    if (!handler) throw new Error(`No handler registered for '${channel}'`)
    return handler(from, ...args)
  }

  async browserRequest(path: string, { headers: { range } }: IncomingMessage): Promise<Response> {
    // Comes before the window check, so the script is served even while no window is open, and the
    // app's handler doesn't see this path.
    if (path === PRELOAD) return fileResponse(this.preloadScript)
    if (!this.window) return new Response('No window is open', { status: 503 })
    const { protocol, host } = new URL(this.window.url)
    const response = await this.fetch(`${protocol}//${host}${path}`, {
      headers: range === undefined ? {} : { range },
    })
    // Only HTML is rewritten. Other responses pass with their body unread, so partial answers to a
    // `range` stay as they are.
    if (!response.headers.get('content-type')?.startsWith('text/html')) return response
    const process = JSON.stringify({
      platform: this.platform,
      argv: this.window.options.pageArguments,
    })
    // Stands right after `<head>`, without `async` or `defer`, so that it has run before the
    // page's own scripts start.
    const preload = `<script src=".${PRELOAD}" data-process='${process}'></script>`
    return new Response((await response.text()).replace('<head>', `<head>${preload}`), response)
  }

  /** A page of another origin has no address that the app knows, and is sent nothing unasked. */
  browserConnected(socket: WebSocket, fromOwnPage: boolean): void {
    if (fromOwnPage) this.browsers.add(socket)
    socket.on('close', () => this.browsers.delete(socket))
    socket.on('message', (data: Buffer) => {
      // Text that can't be decoded ends its socket. A failing channel handler doesn't come here,
      // since `received` turns that into an answer.
      this.received(socket, fromOwnPage, data.toString()).catch(() => socket.terminate())
    })
  }

  private async received(socket: WebSocket, fromOwnPage: boolean, text: string): Promise<void> {
    const message = decode<ToDesktop>(text)
    // For a page of another origin this is undefined: its focus messages do nothing, and channel
    // handlers are still called, but with null as the address.
    const window = fromOwnPage ? this.window : undefined
    if (message.t === 'focus') return message.focused ? window?.focus() : window?.blur()
    const { id, channel, args } = message
    // Success and failure both become an answer with the same `id`, so the page's call is settled
    // either way.
    const outcome = await this.invoke(window?.url ?? null, channel, ...args).then(
      (value) => ({ value }),
      (error: unknown) => ({ error: messageOf(error) }),
    )
    socket.send(encode({ t: 'answer', id, ...outcome }))
  }
}
