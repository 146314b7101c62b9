// Shows a signed-in person what the sessions they host keep on the hosted relay, and deletes one there.
import { errorCode, messageOf } from '@vantoro/core'
import { ApiError } from '../../access/index.ts'
import type { RelayApi } from '../relay/index.ts'

const INFO_MS = 8000
const UNREACHABLE =
  "Vantoro's servers couldn't be reached. Check the internet connection, then try again."

export interface OnlineStorageDeps {
  relayUrl(): string | null
  signedIn(): boolean
  /** The account's storage pass; `fresh` asks for a new one even while the last seems valid. */
  pass(fresh: boolean): Promise<string>
  /** What this computer calls a session that it hosted. */
  nameHere(room: string): Promise<string | null>
  running(): string | null
  /** Drops this computer's records of the session. */
  forget(room: string): Promise<void>
  api(url: string): RelayApi
}

/** A maximum of null is no limit. */
export interface OnlineStorageView {
  state: 'none' | 'signed-out' | 'unreachable' | 'ok'
  /** With "unreachable": the sentence to show. */
  detail?: string
  bytes: number
  maxBytes: number | null
  count: number
  maxCount: number | null
  sessionBytes: number | null
  sessions: {
    id: string
    name: string
    bytes: number
    files: number
    lastUsed: number
    running: boolean
  }[]
  keptUntil?: number
}

const empty = (state: OnlineStorageView['state'], detail?: string): OnlineStorageView => ({
  state,
  ...(detail && { detail }),
  bytes: 0,
  maxBytes: null,
  count: 0,
  maxCount: null,
  sessionBytes: null,
  sessions: [],
})

const relayStatus = (error: unknown): number | null =>
  error instanceof ApiError ? error.status : null

/** The codes are those of the account's errors. */
function failedView(error: unknown): OnlineStorageView {
  const cause = relayStatus(error) ?? errorCode(error)
  if (cause === 'sign_in_required') return empty('signed-out')
  if (cause === 404 || cause === 'not_found') return empty('none')
  if (cause === 0 || cause === 'offline') return empty('unreachable', UNREACHABLE)
  const detail = `Vantoro's servers couldn't say what is stored (${messageOf(error)}). Try again in a moment.`
  return empty('unreachable', detail)
}

export class OnlineStorageClient {
  private readonly deps: OnlineStorageDeps

  constructor(deps: OnlineStorageDeps) {
    this.deps = deps
  }

  /** Never fails. */
  async view(): Promise<OnlineStorageView> {
    const url = this.deps.relayUrl()
    if (!url) return empty('none')
    if (!this.deps.signedIn()) return empty('signed-out')
    return this.ask(url).catch(failedView)
  }

  /** Answers, or fails with, the sentence to show. */
  async remove(room: string): Promise<string> {
    const { deps } = this
    const url = deps.relayUrl()
    if (!url) throw new Error('No session server is set here.')
    if (!deps.signedIn()) throw new Error('Sign in to manage what is stored online.')
    if (deps.running() === room) throw new Error("This is the session you're in. Leave it first.")
    const name = await this.nameHere(room)
    try {
      await this.withPass((pass) => deps.api(url).removeAccountSession(pass, room))
    } catch (cause) {
      if (relayStatus(cause) === 0) throw new Error(UNREACHABLE, { cause })
      if (relayStatus(cause) !== 404) throw cause
      throw new Error(
        "This session isn't among your account's sessions on Vantoro's servers any more. Nothing was deleted.",
        { cause },
      )
    }
    await deps.forget(room).catch(() => {})
    return `${name ? `“${name}”` : 'The session'} was deleted from Vantoro's servers.`
  }

  private async ask(url: string): Promise<OnlineStorageView> {
    const api = this.deps.api(url)
    if (!(await api.info(INFO_MS)).accounts) return empty('none')
    const stored = await this.withPass((pass) => api.accountStorage(pass))
    const running = this.deps.running()
    const sessions = stored.rooms.map(async ({ id, name, bytes, files, activeAt: lastUsed }) => {
      const shown = (await this.nameHere(id)) ?? name
      return { id, name: shown, bytes, files, lastUsed, running: id === running }
    })
    const { bytes, maxBytes, maxSessions: maxCount, sessionBytes, keptUntil } = stored
    return {
      state: 'ok',
      bytes,
      maxBytes,
      count: stored.sessions,
      maxCount,
      sessionBytes,
      sessions: await Promise.all(sessions),
      ...(keptUntil !== undefined && { keptUntil }),
    }
  }

  private nameHere(room: string): Promise<string | null> {
    return this.deps.nameHere(room).catch(() => null)
  }

  private async withPass<T>(ask: (pass: string) => Promise<T>): Promise<T> {
    try {
      return await ask(await this.deps.pass(false))
    } catch (error) {
      if (relayStatus(error) !== 401) throw error
      return ask(await this.deps.pass(true))
    }
  }
}
