// What the person is told while they look elsewhere, drawn from two published states in a row.
import type { AppState, SessionView } from '../../engine/service/index.ts'
import type { System } from './desktop.ts'
import type { MainWindow } from './window/main-window.ts'

interface Message {
  title: string
  body: string
}

export class Notifications {
  private readonly questionsSeen = new Set<string>()
  /** An engine that starts again lists them as if they were new. */
  private readonly invitesSeen = new Set<string>()
  private readonly system: Pick<System, 'canNotify' | 'notify'>
  private readonly window: Pick<MainWindow, 'focused' | 'showWindow'>
  private readonly icon: string

  constructor(system: System, window: MainWindow, icon: string) {
    this.system = system
    this.window = window
    this.icon = icon
  }

  notify({ title, body }: Message): void {
    if (!this.system.canNotify()) return
    this.system.notify({ title, body, icon: this.icon, onClick: () => this.window.showWindow() })
  }

  stateChanged(before: AppState | null, after: AppState): void {
    const invites = this.newInvites(after)
    if (before) {
      this.notifyChanges(before, after)
      this.accountMoments(before, after)
      this.tell(invites)
    }
    this.questionMoments(after)
  }

  private notifyChanges(before: AppState, after: AppState): void {
    this.tell(sessionChanges(before.session, after.session))
  }

  /** The sign-in ended in the browser: the person comes back to the app. */
  private accountMoments(before: AppState, after: AppState): void {
    if (before.account?.status === 'signing-in' && after.account?.status === 'signed-in') {
      this.window.showWindow()
    }
  }

  private newInvites({ invites }: AppState): Message[] {
    const fresh = invites.incoming.filter(({ id }) => !this.invitesSeen.has(id))
    for (const { id } of fresh) this.invitesSeen.add(id)
    return fresh
      .filter((invite) => !invite.unavailable)
      .map((invite) => ({
        title: `${invite.from.name} invites you to “${invite.session}”`,
        body: 'Open Vantoro to join or decline.',
      }))
  }

  private questionMoments(state: AppState): void {
    const question = questionToTell(state, this.questionsSeen, this.window.focused)
    if (question) this.notify(question)
  }

  private tell(messages: Message[]): void {
    for (const message of messages) if (!this.window.focused) this.notify(message)
  }
}

function addedTo<T extends { id: string }>(before: readonly T[], after: readonly T[]): T[] {
  const known = new Set(before.map(({ id }) => id))
  return after.filter(({ id }) => !known.has(id))
}

const toDecide = ({ conflicts }: SessionView): number =>
  conflicts.filter(({ status, mine }) => status === 'open' && mine).length

function sessionChanges(before: SessionView | null, after: SessionView | null): Message[] {
  if (!before || before.id !== after?.id) return []
  // Whoever comes finds the others there: they haven't joined just now.
  const wasThere = before.peers.some((peer) => peer.me)
  const gone = new Set(addedTo(after.peers, before.peers).map(({ name }) => name))
  const messages = (wasThere ? addedTo(before.peers, after.peers) : [])
    // Those with another connection only were there as well.
    .filter(({ me, name }) => !me && !gone.has(name))
    .map((peer) => ({ title: `${peer.name} joined`, body: `“${after.name}”` }))
  const open = toDecide(after)
  if (open > toDecide(before)) {
    messages.push({
      title: open === 1 ? '1 change needs your decision' : `${open} changes need your decision`,
      body: "Your offline work collided with someone else's. Live plays your version until you decide.",
    })
  }
  if (after.sync === 'stopped' && before.sync !== 'stopped') {
    const body = after.syncDetail ?? 'Nothing is synced any more.'
    messages.push({ title: 'The session stopped', body })
  }
  return messages
}

/** A question is told once at most, and never when it was first seen in the focused window. */
function questionToTell(
  { session }: AppState,
  seen: Set<string>,
  focused: boolean,
): Message | null {
  const { replace, save, stop } = session?.joining ?? {}
  const question = replace ?? save ?? stop
  if (!session || !question || seen.has(question.id)) return null
  seen.add(question.id)
  if (focused) return null
  const name = (replace ?? save)?.set
  const set = name ? `“${name}”` : 'your Set'
  const title = session.name
  if (replace) return { title, body: `Vantoro needs an answer before it goes on with ${set}.` }
  if (save) return { title, body: `Vantoro needs you to save ${set} in Live before it goes on.` }
  return { title, body: 'Vantoro needs you to stop playback in Live before it goes on.' }
}
