// A plain view of one virtual Live: its tracks, their clips and their faders.
import { html, nothing } from 'lit-html'
import type { TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { styleMap } from 'lit-html/directives/style-map.js'
import type { LiveEdit, LiveView, TrackView } from '../live-view.ts'

const NO_COLOR = '#8b919b'
/** A moved fader shows the hand's value this long, since Live's answers lag behind a drag. */
const HOLD_MS = 400

type Send = (edit: LiveEdit) => void

/** By owner and track. */
const held = new Map<string, { volume: number; timer: ReturnType<typeof setTimeout> }>()

export function livePanel(
  owner: string,
  view: LiveView,
  send: Send,
  draw: () => void,
): TemplateResult {
  const track = (one: TrackView): TemplateResult => {
    const key = `${owner} ${one.id}`
    const move = (volume: number): void => {
      const begins = !held.has(key)
      clearTimeout(held.get(key)?.timer)
      const timer = setTimeout(() => held.delete(key) && draw(), HOLD_MS)
      held.set(key, { volume, timer })
      send({ do: 'volume', id: one.id, volume, begins })
      draw()
    }
    return trackRow({ ...one, volume: held.get(key)?.volume ?? one.volume }, send, move)
  }
  return html`<section class="live" aria-label="${owner}'s Live">
    <header class="row">
      <h3>Live</h3>
      <span class="note grow clipped">${view.set} · ${view.tempo} BPM</span>
      ${
        view.plays
          ? html`<button type="button" @click=${() => send({ do: 'stop' })}>Stop</button>`
          : nothing
      }
      <button type="button" @click=${() => send({ do: 'addTrack' })}>Add track</button>
    </header>
    ${view.question === null ? nothing : saveQuestion(view.question, send)}
    <ul>
      ${repeat(view.tracks, ({ id }) => id, track)}
    </ul>
    <footer class="note clipped">${view.status || nothing}</footer>
  </section>`
}

function saveQuestion(question: string, send: Send): TemplateResult {
  const button = (label: string, answer: 'save' | 'discard' | 'cancel'): TemplateResult =>
    html`<button type="button" @click=${() => send({ do: 'answer', answer })}>${label}</button>`
  return html`<header class="row" role="alertdialog" aria-label=${question}>
    <span class="grow">${question}</span>
    ${button('Save', 'save')} ${button("Don't Save", 'discard')} ${button('Cancel', 'cancel')}
  </header>`
}

/** Close to the law of Live's faders, on which 0.85 is 0 dB. */
function decibels(volume: number): string {
  if (volume <= 0) return '−∞ dB'
  const level = volume >= 0.4 ? 40 * volume - 34 : -18 + 26 * Math.log(volume / 0.4)
  return `${level
    .toFixed(1)
    .replace(/^-0\.0$/, '0.0')
    .replace('-', '−')} dB`
}

function trackRow(track: TrackView, send: Send, move: (volume: number) => void): TemplateResult {
  const { id, name, color, volume, mute, clips } = track
  const input = ({ target }: Event): HTMLInputElement => target as HTMLInputElement
  const rename = (event: Event): void => {
    const typed = input(event).value.trim()
    if (typed) send({ do: 'rename', id, name: typed })
    else input(event).value = name
  }
  const cancel = (event: KeyboardEvent): void => {
    if (event.key !== 'Escape') return
    input(event).value = name
    input(event).blur()
  }
  const look = styleMap({ '--track': color ?? NO_COLOR, '--level': `${volume * 100}%` })
  return html`<li class="track ${mute ? 'muted' : ''}" style=${look}>
    <input
      class="name"
      aria-label="Name of ${name}"
      .value=${name}
      @focus=${(event: Event) => input(event).select()}
      @keydown=${cancel}
      @change=${rename}
    />
    ${clips.map((clip) =>
      clip
        ? html`<button
            type="button"
            class="clip clipped"
            style=${styleMap({ '--track': clip.color })}
            aria-pressed=${clip.plays}
            title="Launch"
            @click=${() => send({ do: 'launch', id: clip.id })}
          >
            ${clip.plays ? '▶ ' : ''}${clip.name}
          </button>`
        : html`<span class="slot"></span>`,
    )}
    <button
      type="button"
      class="mute"
      aria-label="Mute ${name}"
      aria-pressed=${mute}
      @click=${() => send({ do: 'mute', id, mute: !mute })}
    >
      M
    </button>
    <input
      type="range"
      min="0"
      max="1"
      step="0.01"
      aria-label="Volume of ${name}"
      aria-valuetext=${decibels(volume)}
      .value=${live(String(volume))}
      @input=${(event: Event) => move(input(event).valueAsNumber)}
    />
    <span class="level">${decibels(volume)}</span>
  </li>`
}
