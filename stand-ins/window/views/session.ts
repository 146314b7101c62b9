// The running session: its state, the invite link, and who does what.
import { html, nothing } from 'lit-html'
import type { Joining, SessionView, SyncPhase } from '../../../app/engine/service/index.ts'
import { size } from '../format.ts'
import type { Page } from '../page.ts'
import { activity, transfers } from './activity.ts'
import { conflicts } from './conflicts.ts'
import { banner, button, note, progress } from './elements.ts'
import type { View } from './elements.ts'
import { icon } from './icons.ts'
import { lending } from './lending.ts'
import { libraries } from './libraries.ts'
import { people, switches } from './people.ts'

const PHASES: Record<SyncPhase, { label: string; tone: 'good' | 'busy' | 'warning' | 'error' }> = {
  connecting: { label: 'Connecting…', tone: 'busy' },
  syncing: { label: 'Syncing…', tone: 'busy' },
  'in-sync': { label: 'In sync', tone: 'good' },
  offline: { label: 'Offline', tone: 'warning' },
  'live-lost': { label: 'Waiting for Live', tone: 'warning' },
  'live-busy': { label: 'Live is busy', tone: 'warning' },
  paused: { label: 'Paused', tone: 'warning' },
  stopped: { label: 'Stopped', tone: 'error' },
}

const STAGES: Record<Joining['stage'], (from: string) => string> = {
  connecting: () => 'Connecting to the session…',
  bringing: () => 'Bringing the session into Live…',
  asking: (from) => `Asking ${from} for a copy of the Set…`,
  files: () => "Fetching the Set's files…",
  opening: () => 'Opening the Set in Live…',
  looking: () => 'Looking at your Set…',
  returning: () => 'Bringing your work back into the session…',
  reading: () => 'Reading what Live holds…',
  replace: () => 'Waiting for your answer…',
  save: () => 'Waiting for you to save the Set…',
  stop: () => 'Waiting for playback to stop…',
}

export function sessionView(page: Page, session: SessionView, alerts: View): View {
  const { label, tone } = PHASES[session.sync]
  return html`<div class="session">
    <header class="session-head">
      <div class="row grow">
        <h1 class="clipped">${session.name}</h1>
        <span class="phase ${tone}" role="status"><span class="dot ${tone}"></span>${label}</span>
        ${session.access === 'viewer' ? html`<span class="tag">View only</span>` : nothing}
        ${session.relay.private ? html`<span class="tag">Private</span>` : nothing}
      </div>
      <div class="buttons">
        ${undoButtons(page, session)} ${button('Leave', () => page.open({ kind: 'leave' }))}
      </div>
    </header>
    ${phaseDetail(page, session)} ${passage(session)} ${joining(page, session)} ${unsaved(session)}
    ${alerts} ${keptInLive(session)} ${conflicts(page, session)} ${invite(page, session)}
    ${lending(page, session)}
    <div class="columns">
      <div>${people(page, session)} ${switches(page, session)} ${libraries(page, session)}</div>
      <div>${transfers(session)} ${activity(page, session)}</div>
    </div>
  </div>`
}

function undoButtons(page: Page, { undo, access }: SessionView): View[] {
  if (!undo.enabled || access === 'viewer') return []
  const one = (name: 'undo' | 'redo', word: string, can: boolean, what?: string): View =>
    html`<button
      type="button"
      class="quiet"
      aria-label=${word}
      title=${what ? `${word}: ${what}` : word}
      aria-disabled=${!can}
      @click=${() => can && void page.call(`session.${name}`)}
    >
      ${icon(name)} <span>${word}</span>
    </button>`
  return [
    one('undo', 'Undo', undo.canUndo, undo.undoLabel),
    one('redo', 'Redo', undo.canRedo, undo.redoLabel),
  ]
}

function phaseDetail(page: Page, { sync, syncDetail, kept }: SessionView): View {
  if (!syncDetail) return nothing
  return banner({
    level: sync === 'stopped' ? 'error' : 'warning',
    title: PHASES[sync].label,
    body: syncDetail,
    buttons: kept ? [button('Sync again', page.action('session.syncAgain'))] : [],
  })
}

/** A host who works on undisturbed wouldn't notice. */
function passage({ relay: { passage: way } }: SessionView): View {
  if (way?.status !== 'offline' && way?.status !== 'refused') return nothing
  const body = way.detail ?? "Vantoro's servers don't answer. It tries again by itself."
  return banner({ level: 'warning', title: "Guests can't reach your session", body })
}

const unsaved = ({ automation: { state, detail } }: SessionView): View =>
  state === 'needs-save'
    ? banner({ level: 'info', title: 'Arrangement automation', body: detail })
    : nothing

function joining(page: Page, session: SessionView): View {
  if (!session.joining) return nothing
  const { stage, from, host, why, files, objects, read, stalled } = session.joining
  const title = STAGES[stage](from ?? host ?? 'a collaborator')
  const count = stage === 'files' ? files : stage === 'bringing' ? objects : read
  const fetched = stage === 'files' && files && ` · ${size(files.bytes)} of ${size(files.total)}`
  const waitsFor =
    stalled?.why === 'export'
      ? `Live doesn't hand over ${stalled.name ? `“${stalled.name}”` : 'a file'} yet.`
      : stalled && "Live hasn't answered for a while."
  return banner({
    level: 'busy',
    title,
    body: why,
    extra: html`${
      count
        ? [
            progress(title, count.done, count.of),
            note(`${count.done} of ${count.of}${fetched || ''}`),
          ]
        : nothing
    }
    ${note(waitsFor, 'warning')}`,
    buttons: stalled
      ? [button('Stop waiting', page.action('session.replace', { id: stalled.id, use: false }))]
      : [],
  })
}

const keptInLive = ({ keptInLive: kept = [] }: SessionView): View[] =>
  kept.map(({ name, reason }) =>
    banner({ level: 'info', title: `“${name}” is only in your Live`, body: reason }),
  )

function invite(page: Page, { invite: links, peers }: SessionView): View {
  const edit = links.share?.edit ?? links.edit
  const view = links.share?.view ?? links.view
  const link = edit ?? view
  if (!link) return nothing
  const copy = (text: string, label: string, look: string): View =>
    html`<button type="button" class=${look} @click=${() => void page.copy(text)}>
      ${page.copied === text ? html`${icon('check')} Copied` : label}
    </button>`
  return html`<div class="card invite">
    <label class="row grow">
      ${icon('link')}
      <input
        readonly
        aria-label="Link to this session"
        .value=${link}
        @focus=${({ target }: Event) => (target as HTMLInputElement).select()}
      />
    </label>
    <div class="buttons">
      ${edit ? copy(edit, 'Copy invite link', peers.length < 2 ? 'primary' : '') : nothing}
      ${view ? copy(view, edit ? 'View-only link' : 'Copy view-only link', 'quiet') : nothing}
    </div>
  </div>`
}
