// The demo's page: each musician's window in a frame, and their Live under it.
import { html, nothing, render } from 'lit-html'
import type { TemplateResult } from 'lit-html'
import { styleMap } from 'lit-html/directives/style-map.js'
import type { DemoEdit, MusicianView } from '../demo.ts'
import type { LiveEdit } from '../live-view.ts'
import { livePanel } from './live-panel.ts'

const STEPS = ['Ann hosts a session', 'Ben joins with her link', 'Move a fader in either Live']

const socket = new WebSocket(`ws://${location.host}${location.pathname}`)
let musicians: MusicianView[] = []

function steps(): TemplateResult {
  const [ann, ben] = musicians
  const done = [
    ann?.people || ben?.people,
    // Each may also host a session alone.
    ann && ben && Math.min(ann.people, ben.people) > 1,
    ann?.heardOthers || ben?.heardOthers,
  ]
  const current = done.findIndex((is) => !is)
  return html`<ol class="steps">
    ${STEPS.map(
      (text, i) =>
        html`<li class=${done[i] ? 'done' : ''} aria-current=${i === current ? 'step' : nothing}>
          <span aria-hidden="true">${done[i] ? '✓' : i + 1}</span>${text}
        </li>`,
    )}
  </ol>`
}

function computer(
  { name, color, windowUrl, tray, mail, live }: MusicianView,
  musician: number,
): TemplateResult {
  const send = (edit: LiveEdit): void =>
    socket.send(JSON.stringify({ ...edit, musician } satisfies DemoEdit))
  return html`<section
    class="computer"
    aria-label="${name}'s computer"
    style=${styleMap({ '--tint': color })}
  >
    <header class="row">
      <h2 class="grow">${name}'s computer</h2>
      ${mail ? html`<strong role="status">New e-mail: your code is ${mail}</strong>` : nothing}
      <span class="note clipped" title="What the tray icon says">${tray}</span>
    </header>
    <iframe title="${name}'s Vantoro" src=${windowUrl} allow="clipboard-write"></iframe>
    ${livePanel(name, live, send, draw)}
  </section>`
}

const lengths = new WeakMap<Element, number>()

/** Only five tracks fit, so a list goes to the one that is added. */
function showNewTracks(): void {
  for (const list of document.querySelectorAll('.live ul')) {
    const { childElementCount: length } = list
    if (length === (lengths.get(list) ?? length) + 1) list.scrollTop = list.scrollHeight
    lengths.set(list, length)
  }
}

function draw(): void {
  const ended = socket.readyState === WebSocket.CLOSED
  render(
    html`<header class="guide">
        <h1>Two musicians, one Set</h1>
        ${
          ended
            ? html`<p class="ended" role="alert">
                The demo has ended. “npm start” prints a new address.
              </p>`
            : steps()
        }
        <p class="note">The apps and the relay are real. Live and the accounts are simulated.</p>
      </header>
      <main ?inert=${ended}>${musicians.map(computer)}</main>`,
    document.body,
  )
  showNewTracks()
}

socket.addEventListener('message', ({ data }: MessageEvent<string>) => {
  musicians = JSON.parse(data) as MusicianView[]
  draw()
})
socket.addEventListener('close', draw)
