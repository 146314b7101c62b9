// What has been happening: the activity feed, and the files on their way.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import type { SessionView } from '../../../app/engine/service/index.ts'
import { ago, size } from '../format.ts'
import type { Page } from '../page.ts'
import { avatar, note, progress, prose, section } from './elements.ts'
import type { View } from './elements.ts'
import { icon } from './icons.ts'

/** Of the finished transfers, only the latest are shown, and not for long. */
const DONE_SHOWN = 2
const DONE_SHOWN_MS = 6000

export function activity(page: Page, session: SessionView): View {
  const row = ({ actor, text, more = [], at }: SessionView['activity'][number]): View =>
    html`<li class="entry">
      ${actor ? avatar(page, actor) : html`<span class="avatar plain">${icon('info')}</span>`}
      <div class="grow">
        <p>
          ${actor ? html`<strong>${actor.me ? 'You' : actor.name}</strong>` : nothing}
          ${prose(text)}
        </p>
        ${more.map((line) => note(line))}
      </div>
      <time>${ago(at)}</time>
    </li>`
  return section(
    'Activity',
    html`<ul class="card list feed" tabindex="0" aria-label="Latest first">
      ${repeat(session.activity, ({ id }) => id, row)}
      ${
        session.activity.length === 0
          ? html`<li>${note('What anyone changes in Live shows up here.')}</li>`
          : nothing
      }
    </ul>`,
  )
}

type Transfer = SessionView['transfers'][number]

function transferRow({ name, direction, state, bytes, total, detail }: Transfer): View {
  const status = {
    active: total > 0 ? `${size(bytes)} of ${size(total)}` : size(bytes),
    waiting: 'Waiting',
    done: direction === 'up' ? 'Sent' : 'Received',
    failed: 'Failed',
  }[state]
  return html`<li class="transfer ${state}">
    <div class="row">
      ${icon(state === 'done' ? 'check' : direction)}
      <span class="grow clipped">${name}</span>
      <span class="figure">${status}</span>
    </div>
    ${state === 'active' ? progress(name, bytes, total) : nothing}
    ${note(detail, state === 'failed' ? 'error' : '')}
  </li>`
}

export function transfers({ transfers: all }: SessionView): View {
  // The engine puts the last one that moved first; here the rows must hold still.
  const open = all
    .filter(({ state }) => state !== 'done')
    .sort((a, b) => a.name.localeCompare(b.name))
  const done = all.filter(({ state, at }) => state === 'done' && Date.now() - at < DONE_SHOWN_MS)
  const shown = [...open, ...done.slice(0, DONE_SHOWN)]
  if (shown.length === 0) return nothing
  return section(
    'Files',
    html`<ul class="card list">
      ${repeat(shown, ({ id }) => id, transferRow)}
    </ul>`,
  )
}
