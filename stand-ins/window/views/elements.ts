// The small pieces that several views are made of.
import { html, nothing } from 'lit-html'
import type { TemplateResult } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { ref } from 'lit-html/directives/ref.js'
import { styleMap } from 'lit-html/directives/style-map.js'
import type { Page } from '../page.ts'
import { icon } from './icons.ts'
import type { IconName } from './icons.ts'

export type View = TemplateResult | typeof nothing

export const spinner = html`<span class="spinner" aria-hidden="true"></span>`

export const button = (label: string, onClick: () => void, look = ''): View =>
  html`<button type="button" class=${look} @click=${onClick}>${label}</button>`

export const iconButton = (name: IconName, label: string, onClick: () => void): View =>
  html`<button
    type="button"
    class="quiet square"
    aria-label=${label}
    title=${label}
    @click=${onClick}
  >
    ${icon(name)}
  </button>`

/** A path breaks behind its slashes, not inside a folder's name. */
export const prose = (text: string): View[] =>
  text
    .split(/(?<=[^\s/\\][/\\])/)
    .map((piece, i) => (i === 0 ? html`${piece}` : html`<wbr />${piece}`))

export const note = (text: string | false | null | undefined, look = ''): View =>
  text ? html`<p class="note ${look}">${prose(text)}</p>` : nothing

/** A colour comes from other computers: anything else than one would be a way into the styles. */
export const tint = (color: string): unknown =>
  styleMap({ '--tint': /^#[0-9a-f]{6}$/i.test(color) ? color : '#9aa0aa' })

export function avatar(page: Page, who: { name: string; color: string; picture?: string }): View {
  const picture = who.picture && page.picture(who.picture)
  const initial = /[\p{L}\p{N}]/u.exec(who.name)?.[0].toUpperCase() ?? '?'
  return html`<span class="avatar" style=${tint(who.color)} aria-hidden="true"
    >${picture ? html`<img src=${picture} alt="" />` : initial}</span
  >`
}

export const progress = (label: string, done: number, of: number): View =>
  html`<progress aria-label=${label} max=${Math.max(of, 1)} value=${done}></progress>`

export const section = (title: string, content: unknown, aside: unknown = nothing): View =>
  html`<section class="section" aria-label=${title}>
    <header>
      <h2>${title}</h2>
      ${aside}
    </header>
    ${content}
  </section>`

export interface Banner {
  level: 'info' | 'warning' | 'error' | 'busy'
  title: string
  body?: string | undefined
  extra?: View
  buttons?: View[]
  onClose?: (() => void) | undefined
}

export const banner = ({ level, title, body, extra, buttons = [], onClose }: Banner): View =>
  html`<div class="banner ${level}" role=${level === 'error' ? 'alert' : 'status'}>
    ${level === 'busy' ? spinner : icon(level)}
    <div class="grow">
      <strong>${title}</strong>
      ${note(body)} ${extra}
      ${buttons.some((one) => one !== nothing) ? html`<div class="buttons">${buttons}</div>` : nothing}
    </div>
    ${onClose ? iconButton('close', `Dismiss: ${title}`, onClose) : nothing}
  </div>`

/** An open dialog has them inside: it covers everything else. */
export function toasts(page: Page): View {
  const { text, failed = false } = page.toast ?? {}
  const toast = html`<div class="toast ${failed ? 'error' : ''}">
    ${icon(failed ? 'error' : 'check')}
    <p class="grow">${text}</p>
    ${iconButton('close', 'Close the message', () => page.closeToast())}
  </div>`
  return html`<div class="toasts" role="status">${page.toast ? toast : nothing}</div>`
}

export interface Modal {
  /** Another key is another dialog, which takes the focus anew. */
  key: string
  title: string
  content: unknown
  /** The first one has the focus, so it is the harmless one. */
  buttons: View[]
  onEscape: () => void
}

// The element isn't in the document yet when `ref` reports it.
const showModal = (element?: Element): void =>
  queueMicrotask(() => element?.isConnected && (element as HTMLDialogElement).showModal())

export function modal(page: Page, { key, title, content, buttons, onEscape }: Modal): View {
  const cancel = (event: Event): void => {
    event.preventDefault()
    onEscape()
  }
  return html`${keyed(
    key,
    html`<dialog aria-label=${title} ${ref(showModal)} @cancel=${cancel}>
      <h2>${title}</h2>
      ${content}
      <div class="buttons">${buttons}</div>
      ${toasts(page)}
    </dialog>`,
  )}`
}
