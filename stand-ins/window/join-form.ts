// The link that is being joined. Joining agrees to what its preview says, so the preview comes first.
import type { AppState, LinkPreview } from '../../app/engine/service/index.ts'
import type { Page } from './page.ts'

const TYPING_PAUSE_MS = 250

export class JoinForm {
  link = ''
  checking = false
  preview: LinkPreview | null = null
  problem: string | null = null
  private readonly page: Page
  private timer: ReturnType<typeof setTimeout> | undefined
  private checks = 0

  constructor(page: Page) {
    this.page = page
  }

  get joinable(): boolean {
    return this.preview !== null && !this.preview.refused && !this.preview.blocked
  }

  stateChanged(before: AppState | null, { opened, session, live }: AppState): void {
    if (session) {
      if (!before?.session) this.setLink('')
    } else if (opened?.kind === 'session' && (opened.id !== before?.opened?.id || before.session)) {
      this.setLink(opened.link, 0)
    } else if (
      this.preview &&
      (live.status !== before?.live.status || live.set?.path !== before.live.set?.path)
    ) {
      // What joining would replace has changed.
      this.setLink(this.link, 0)
    }
  }

  setLink(link: string, waitMs = TYPING_PAUSE_MS): void {
    clearTimeout(this.timer)
    const check = ++this.checks
    this.link = link
    this.preview = this.problem = null
    this.checking = link.trim() !== ''
    if (this.checking) this.timer = setTimeout(() => void this.check(check), waitMs)
    this.page.draw()
  }

  async submit(): Promise<void> {
    if (!this.joinable) return this.setLink(this.link, 0)
    const opened = this.page.state?.opened
    if (opened) void this.page.call('link.dismiss', { id: opened.id })
    await this.page.call('session.join', { link: this.link.trim() })
  }

  async openInvite(id: string): Promise<void> {
    const answer = await this.page.ask('invites.open', { id })
    if (!answer.ok) this.page.say(answer.message ?? "The invite couldn't be opened.", true)
    else if (answer.result) this.setLink(answer.result.link, 0)
  }

  private async check(check: number): Promise<void> {
    const answer = await this.page.ask('session.check', { link: this.link.trim() })
    if (check !== this.checks) return
    this.checking = false
    if (answer.ok) this.preview = answer.result ?? null
    else this.problem = answer.message ?? "The link couldn't be checked."
    this.page.draw()
  }
}
