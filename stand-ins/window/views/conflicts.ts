// Changes that collided with work done offline, and the decisions about them.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import type { SessionView } from '../../../app/engine/service/index.ts'
import { ago } from '../format.ts'
import type { Page } from '../page.ts'
import { button, iconButton, note, section } from './elements.ts'
import type { View } from './elements.ts'

type Conflict = SessionView['conflicts'][number]

/** In a conflict "mine" is the version of its author, who may be somebody else. */
function versions({ mine, author, other }: Conflict): { mine: string; theirs: string } {
  return { mine: mine ? 'yours' : `${author}'s`, theirs: other ? `${other}'s` : "the session's" }
}

export function conflicts(page: Page, { conflicts: all, access }: SessionView): View {
  if (all.length === 0) return nothing
  const open = all.filter(({ status }) => status === 'open')
  const keepAll = (label: string, which: 'mine' | 'theirs'): View =>
    button(label, page.action('conflict.keep', { id: 'all', which }), 'quiet')
  const row = (conflict: Conflict): View =>
    html`<li>
      ${(conflict.status === 'open' ? openConflict : decidedConflict)(page, conflict, access === 'editor')}
    </li>`
  return section(
    'Conflicts',
    html`<ul class="card list conflicts ${open.length > 0 ? 'open' : ''}">
      ${repeat(all, ({ id }) => id, row)}
    </ul>`,
    open.length > 1 && open.every(({ mine }) => mine)
      ? html`<div class="buttons">
          ${keepAll('Keep all yours', 'mine')} ${keepAll('Keep all theirs', 'theirs')}
        </div>`
      : nothing,
  )
}

function openConflict(page: Page, conflict: Conflict, edits: boolean): View {
  const { id, what, kind, mine, author, other, preview, canKeepBoth } = conflict
  const version = versions(conflict)
  const keep = (which: 'mine' | 'theirs' | 'both', label: string): View =>
    button(`Keep ${label}`, page.action('conflict.keep', { id, which }))
  const clash =
    kind === 'value'
      ? `${mine ? 'You' : author} and ${other ?? 'someone else'} both changed it.`
      : 'It was deleted on one side and changed on the other.'
  const now = preview
    ? `Live plays ${version[preview]}.`
    : mine
      ? 'You decide.'
      : `${author} decides.`
  // The row says what Live plays then. The engine's sentence is for a terminal.
  const listen = async (): Promise<void> => {
    const answer = await page.ask('conflict.ab', { id })
    if (!answer.ok) page.say(answer.message ?? "That didn't work.", true)
  }
  const unheard = preview === 'mine' ? version.theirs : version.mine
  return html`<strong>${what}</strong> ${note(`${clash} ${now}`)}
    ${
      edits
        ? html`<div class="buttons">
            ${keep('mine', version.mine)} ${keep('theirs', version.theirs)}
            ${canKeepBoth ? keep('both', 'both') : nothing}
            ${preview ? button(`Listen to ${unheard}`, () => void listen(), 'quiet') : nothing}
          </div>`
        : nothing
    }`
}

function decidedConflict(page: Page, conflict: Conflict, edits: boolean): View {
  const { id, what, status, decided } = conflict
  const kept = status === 'mine' || status === 'theirs' ? versions(conflict)[status] : 'both'
  const by = decided?.byMe ? 'You' : (decided?.by ?? 'Someone')
  return html`<div class="row">
    <div class="grow">
      <strong>${what}</strong> ${note(`${by} kept ${kept} ${decided ? ago(decided.at) : ''}`)}
    </div>
    ${
      edits && status !== 'both'
        ? button('Use the other', page.action('conflict.restore', { id }), 'quiet')
        : nothing
    }
    ${edits ? iconButton('close', `Dismiss ${what}`, page.action('conflict.dismiss', { id })) : nothing}
  </div>`
}
