// The whole window: the title bar, what needs attention, and the home or the session screen.
import { html, nothing } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import type { AppState } from '../../../app/engine/service/index.ts'
import type { Page } from '../page.ts'
import { alerts } from './alerts.ts'
import { localDialog } from './dialogs.ts'
import { avatar, spinner, toasts } from './elements.ts'
import type { View } from './elements.ts'
import { homeView } from './home.ts'
import { logo } from './icons.ts'
import { question } from './questions.ts'
import { sessionView } from './session.ts'

export function appView(page: Page): View {
  const { state } = page
  // Keyed, so that another screen begins scrolled to its top.
  return html`<header class="title-bar">
      <span class="brand">${logo} Vantoro</span>
      ${state ? [liveStatus(state), profileButton(page, state)] : nothing}
    </header>
    ${keyed(state?.session?.id, html`<main>${state ? screen(page, state) : starting()}</main>`)}
    ${state ? (question(page, state) ?? localDialog(page, state) ?? toasts(page)) : nothing}`
}

const screen = (page: Page, state: AppState): View =>
  state.session
    ? sessionView(page, state.session, alerts(page, state))
    : homeView(page, state, alerts(page, state))

function starting(): View {
  const version = new URLSearchParams(location.hash.slice(1)).get('updating')
  const text = version ? `Updating Vantoro to ${version}…` : 'Starting…'
  return html`<p class="starting" role="status">${spinner} ${text}</p>`
}

function liveStatus({ live }: AppState): View {
  const fine = live.status === 'connected' && !live.unsupported && !live.busy && !live.modal
  const text = {
    waiting: 'Waiting for Live',
    taken: 'Live is in use',
    connected: `Live ${live.version ?? ''}`,
  }[live.status]
  return html`<span class="live-status" role="status"
    ><span class="dot ${fine ? 'good' : 'warning'}"></span>${text}</span
  >`
}

const profileButton = (page: Page, { profile }: AppState): View =>
  html`<button
    type="button"
    class="quiet profile"
    aria-label="Your name and colour"
    @click=${() => page.open({ kind: 'profile' })}
  >
    ${avatar(page, profile)}<span class="clipped">${profile.name}</span>
  </button>`
