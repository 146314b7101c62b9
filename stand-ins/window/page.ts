// What the page knows beside the published state, and its way of making calls.
import type {
  AppState,
  CallArguments,
  CallName,
  CallResult,
} from '../../app/engine/service/index.ts'
import type { CallAnswer, WindowApi } from '../../app/main/bridge/index.ts'
import { BorrowedWindows } from './borrowed-windows.ts'
import { JoinForm } from './join-form.ts'

const TOAST_MS = 5000
const COPIED_MS = 2000

export interface Toast {
  text: string
  failed: boolean
}

/** A dialog that the page opened by itself. */
export type LocalDialog =
  | { kind: 'profile' }
  | { kind: 'forget'; id: string; name: string }
  | { kind: 'leave' }
  | { kind: 'invite' }
  | { kind: 'remove'; peerId: string; name: string }

export class Page {
  readonly draw: () => void
  readonly join = new JoinForm(this)
  readonly borrowed = new BorrowedWindows(this)
  state: AppState | null = null
  toast: Toast | null = null
  dialog: LocalDialog | null = null
  /** The link that was copied a moment ago. */
  copied: string | null = null
  private readonly api: WindowApi
  private readonly pictures = new Map<string, string | null>()

  constructor(api: WindowApi, draw: () => void) {
    this.api = api
    this.draw = draw
  }

  receive(state: AppState): void {
    const before = this.state
    this.state = state
    if (state.pictures !== before?.pictures) this.pictures.clear()
    const ofSession = !['profile', 'forget'].includes(this.dialog?.kind ?? '')
    if (!state.session && ofSession) this.dialog = null
    if (state.session && !before?.session && this.toast?.failed) this.toast = null
    this.join.stateChanged(before, state)
    this.draw()
  }

  /** Leaves it to the caller to show a refusal. */
  async ask<Name extends CallName>(
    name: Name,
    ...[params]: CallArguments<Name>
  ): Promise<CallAnswer<CallResult<Name>>> {
    try {
      return (await this.api.call(name, params)) as CallAnswer<CallResult<Name>>
    } catch (error) {
      return { ok: false, message: error instanceof Error ? error.message : String(error) }
    }
  }

  /** Shows the outcome: a refusal, or the sentence that the call answers. */
  async call<Name extends CallName>(name: Name, ...params: CallArguments<Name>): Promise<void> {
    if (this.toast?.failed) this.closeToast()
    const answer = await this.ask(name, ...params)
    if (!answer.ok) this.say(answer.message ?? "That didn't work.", true)
    else if (typeof answer.result === 'string') this.say(answer.result)
  }

  /** A listener that makes the call. */
  action<Name extends CallName>(name: Name, ...params: CallArguments<Name>): () => void {
    return () => void this.call(name, ...params)
  }

  /** A failure stays until it is closed or the person does something else. */
  say(text: string, failed = false): void {
    const toast = { text, failed }
    this.toast = toast
    if (!failed) setTimeout(() => this.toast === toast && this.closeToast(), TOAST_MS)
    this.draw()
  }

  closeToast(): void {
    this.toast = null
    this.draw()
  }

  open(dialog: LocalDialog | null): void {
    this.dialog = dialog
    this.draw()
  }

  async copy(link: string): Promise<void> {
    try {
      await navigator.clipboard.writeText(link)
    } catch {
      return this.say("The link couldn't be copied. Select it and copy it yourself.", true)
    }
    this.copied = link
    this.draw()
    setTimeout(() => {
      if (this.copied === link) this.copied = null
      this.draw()
    }, COPIED_MS)
  }

  /** Its data address, once it has been fetched. */
  picture(sha256: string): string | null {
    if (!this.pictures.has(sha256)) {
      this.pictures.set(sha256, null)
      void this.ask('pictures.get', { sha256 }).then((answer) => {
        if (!answer.ok || !answer.result) return
        this.pictures.set(sha256, answer.result)
        this.draw()
      })
    }
    return this.pictures.get(sha256) ?? null
  }
}
