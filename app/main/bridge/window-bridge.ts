// `kestrin`, the one object through which a sandboxed page reaches the app.
import type { AppState, LendViewEvent } from '../../engine/service/index.ts'

export const LEND_ARGUMENT = '--kestrin-lend'

/** As the engine's, but the main process passes on a refusal that lacks its message too. */
export type CallAnswer<Result = unknown> =
  | { ok: true; result?: Result }
  | { ok: false; message?: string; code?: string }

/** What a page can ask the main process, and what it gets back. */
export interface WindowRequests {
  state: AppState | null
  'file-icon': string | null
  call: CallAnswer | undefined
}

/** What the main process sends unasked. */
export interface WindowPushes {
  state: AppState
  lend: LendViewEvent
}

/** The page's end of the channels. */
export interface PageChannels {
  invoke<C extends keyof WindowRequests>(channel: C, ...args: unknown[]): Promise<WindowRequests[C]>
  on<C extends keyof WindowPushes>(channel: C, listener: (value: WindowPushes[C]) => void): void
}

export interface WindowApi {
  readonly platform: 'darwin' | 'win32' | 'linux'
  /** The system draws its window buttons over the top 43 px of the page. */
  readonly titleBarOverlay: boolean
  onState(listener: (state: AppState) => void): () => void
  onLend?(listener: (event: LendViewEvent) => void): () => void
  fileIcon(kind: string): Promise<string | null>
  call(name: string, params?: unknown): Promise<CallAnswer>
}

export interface PageProcess {
  platform: string
  argv: readonly string[]
}

declare const KESTRIN_RELEASE: unknown

export function createBridge(channels: PageChannels, { platform, argv }: PageProcess): WindowApi {
  const listeners = new Set<(state: AppState) => void>()
  let latest: AppState | null = null
  channels.on('state', (state) => {
    latest = state
    for (const listener of Array.from(listeners)) listener(state)
  })

  async function catchUp(listener: (state: AppState) => void): Promise<void> {
    const state = await channels.invoke('state')
    // A state that was pushed meanwhile is the newer one.
    if (!state || latest) return
    latest = state
    if (listeners.has(listener)) listener(state)
  }

  const lends = argv.includes(LEND_ARGUMENT) && typeof KESTRIN_RELEASE === 'undefined'
  return {
    platform: platform === 'darwin' || platform === 'win32' ? platform : 'linux',
    titleBarOverlay: platform === 'win32',
    onState(listener) {
      listeners.add(listener)
      if (latest) listener(latest)
      else void catchUp(listener)
      return () => void listeners.delete(listener)
    },
    ...(lends && { onLend: lendEvents(channels) }),
    fileIcon: (kind) => channels.invoke('file-icon', kind),
    call: async (name, params) =>
      (await channels.invoke('call', name, params)) ?? {
        ok: false,
        message: "Vantoro didn't answer.",
      },
  }
}

function lendEvents(channels: PageChannels): NonNullable<WindowApi['onLend']> {
  const listeners = new Set<(event: LendViewEvent) => void>()
  channels.on('lend', (event) => {
    for (const listener of Array.from(listeners)) listener(event)
  })
  return (listener) => {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }
}
