// Outside a session: host one, join one, or go back to a recent one.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import type {
  AppState,
  HostPreview,
  LinkPreview,
  RecentSession,
} from '../../../app/engine/service/index.ts'
import { ago, listed, setName } from '../format.ts'
import type { Page } from '../page.ts'
import { avatar, iconButton, note, section, spinner } from './elements.ts'
import type { View } from './elements.ts'
import { icon } from './icons.ts'

const PRIVATELY =
  "The session stays on this computer. Vantoro's servers connect people, and can't read it."

export const homeView = (page: Page, state: AppState, alerts: View): View =>
  html`<div class="home">
    ${alerts}
    <div class="greeting">
      <h1>Make music together</h1>
      <p class="note">One Live Set, and everyone at their own computer.</p>
    </div>
    <div class="choices">${hostCard(page, state)} ${joinCard(page, state)}</div>
    ${recentSessions(page, state)}
  </div>`

function hostPlan({ plan, set, session, other }: HostPreview): { text: string; label: string } {
  const name = `“${session?.name}”`
  switch (plan) {
    case 'resume':
      return { text: `This Set belongs to your session ${name}.`, label: 'Resume session' }
    case 'rejoin':
      return { text: `This Set belongs to the session ${name}.`, label: 'Rejoin session' }
    case 'copy':
      return { text: `This is a copy of the Set of ${name}.`, label: 'Open the session…' }
    case 'start': {
      const why = other ? `“${other.session.name}” is a session for ${other.sessionFor}. ` : ''
      const text = `${why}Share ${setName(set)} as it is in Live now, and get a link to invite others.`
      return { text, label: 'Host session' }
    }
  }
}

function hostCard(page: Page, { hostPreview, live: daw, pending, settings }: AppState): View {
  const preview = hostPreview ?? { plan: 'start', ...(daw.set?.name && { set: daw.set.name }) }
  const { text, label } = hostPlan(preview)
  const { plan, session } = preview
  const blocked = daw.status !== 'connected' || Boolean(daw.unsupported) || pending !== null
  const host = (form: HTMLFormElement, how: string | null | undefined): void => {
    const privately = how === 'private'
    const fresh = how === 'fresh' || (privately && plan !== 'start')
    const name = form.querySelector('input')?.value.trim()
    // A guest's session is not theirs to host: they join it again, once its host is there.
    if (plan === 'rejoin' && !fresh) void page.call('recent.open', { id: session!.id })
    else if (session?.link && !fresh) void page.call('session.join', { link: session.link })
    else
      void page.call('session.host', {
        ...(name && { name }),
        ...(fresh && { fresh }),
        ...(privately && { private: true }),
      })
  }
  const submit = (event: SubmitEvent): void => {
    event.preventDefault()
    host(event.target as HTMLFormElement, event.submitter?.getAttribute('name'))
  }
  return html`<form class="card choice" aria-label="Host" @submit=${submit}>
    <h2>${icon('host')} Host</h2>
    ${note(text)}
    ${
      plan === 'start'
        ? html`<input
            aria-label="Session name"
            maxlength="120"
            placeholder=${preview.set ?? 'Name the session (optional)'}
          />`
        : nothing
    }
    <div class="buttons">
      <button class=${page.join.joinable ? '' : 'primary'} ?disabled=${blocked}>${label}</button>
      ${
        plan === 'start'
          ? nothing
          : html`<button name="fresh" ?disabled=${blocked}>Start a new one</button>`
      }
      ${
        settings.privateSessions
          ? html`<button name="private" title=${PRIVATELY} ?disabled=${blocked}>
              Host privately
            </button>`
          : nothing
      }
    </div>
  </form>`
}

function joinCard(page: Page, { pending }: AppState): View {
  const { join } = page
  const submit = (event: Event): void => {
    event.preventDefault()
    void join.submit()
  }
  const typed = ({ target, inputType }: InputEvent): void =>
    join.setLink(
      (target as HTMLInputElement).value,
      inputType === 'insertFromPaste' ? 0 : undefined,
    )
  return html`<form class="card choice" aria-label="Join" @submit=${submit}>
    <h2>${icon('join')} Join</h2>
    <div aria-live="polite">
      ${
        join.preview
          ? linkPreview(page, join.preview)
          : note(
              join.problem ??
                'Paste the link that the host sent you. You see the session before you join.',
              join.problem ? 'error' : '',
            )
      }
    </div>
    <input
      aria-label="Invite link"
      placeholder="Paste an invite link"
      autocomplete="off"
      aria-invalid=${join.problem !== null}
      .value=${live(join.link)}
      @input=${typed}
    />
    <div class="buttons">
      <button
        class=${join.joinable ? 'primary' : ''}
        ?disabled=${pending !== null || !(join.joinable || join.problem)}
      >
        ${join.checking ? spinner : nothing} ${join.problem ? 'Check again' : 'Join session'}
      </button>
    </div>
  </form>`
}

/** What joining does to the person's Live. */
function consequence(
  { replaces, opens, resume, former, server }: LinkPreview,
  daw: AppState['daw'],
): string | null {
  const copy = daw?.id === 'fl' ? 'Save it first if you need it.' : 'A copy of it is kept.'
  if (replaces) return `Joining replaces what is in “${replaces}”. ${copy}`
  if (former) {
    const known = URL.parse(former)?.host ?? former
    const before = known === server ? 'private' : `at ${known}`
    return `What is in your Set goes to ${server}. Until now, the song was ${before}.`
  }
  if (!opens) return resume ? 'You go on where you left off.' : null
  if (opens.kind === 'manual') return 'Open a new Set in Live first.'
  const set = opens.kind === 'copy' ? setName(opens.set) : 'a new Set'
  if (opens.starts) return `Live starts with ${set}.`
  return opens.closes ? `Live closes “${opens.closes}” and opens ${set}.` : `Live opens ${set}.`
}

function linkPreview(page: Page, preview: LinkPreview): View {
  const { name, who, peers, access, refused, blocked, replaces } = preview
  const company = peers.length > 0 ? `With ${listed(peers)}` : 'Nobody is there now'
  return html`<div class="row preview">
      <span class="avatars">${who.slice(0, 3).map((person) => avatar(page, person))}</span>
      <div class="grow">
        <strong class="clipped">${name}</strong>
        ${note(access === 'viewer' ? `${company} · view only` : company)}
      </div>
    </div>
    ${note(refused ?? (blocked && "Vantoro's storage folder can't be reached."), 'error')}
    ${note(!refused && consequence(preview, page.state?.daw), replaces ? 'warning' : '')}
    ${note(access === 'viewer' && 'You can only watch: what you change in your Live is undone.')}`
}

function recentSessions(page: Page, { recent, pending }: AppState): View {
  if (recent.length === 0) return nothing
  const forget = ({ id, name, role }: RecentSession): (() => void) =>
    role === 'host'
      ? () => page.open({ kind: 'forget', id, name })
      : page.action('recent.forget', { id })
  const row = (session: RecentSession): View => {
    const { id, name, role, lastUsed, refused, switchLive } = session
    return html`<li class="row">
      <div class="grow">
        <strong class="clipped">${name}</strong>
        ${note(
          [
            role === 'host' ? 'Hosted' : 'Joined',
            ago(lastUsed),
            switchLive && `· opens in ${switchLive.name}`,
          ]
            .filter(Boolean)
            .join(' '),
        )}
        ${note(refused, 'warning')}
      </div>
      <button
        type="button"
        aria-label="Open ${name}"
        ?disabled=${pending !== null || refused !== undefined}
        @click=${page.action('recent.open', { id })}
      >
        Open
      </button>
      ${iconButton('close', `Forget ${name}`, forget(session))}
    </li>`
  }
  return section(
    'Recent sessions',
    html`<ul class="card list">
      ${repeat(recent, ({ id }) => id, row)}
    </ul>`,
  )
}
