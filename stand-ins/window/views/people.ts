// Who is in the session, and what they all share besides the Set.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import type { PeerView, SessionView } from '../../../app/engine/service/index.ts'
import type { Page } from '../page.ts'
import { avatar, button, iconButton, note, section } from './elements.ts'
import type { View } from './elements.ts'

type SwitchName = keyof SessionView['switches']

const SWITCHES: [name: SwitchName, label: string, meaning: string][] = [
  ['play', 'Playback', 'Everyone starts and stops together'],
  ['launch', 'Clip launches', 'A launched clip plays for everyone'],
  ['record', 'Recording', 'Everyone records together'],
  ['solo', 'Solo', 'A soloed track is soloed for everyone'],
  ['transport', 'Loop', 'Everyone has the same loop'],
  ['metronome', 'Metronome', 'The metronome is on or off for everyone'],
]

export function people(page: Page, { peers, canRemove }: SessionView): View {
  const row = (peer: PeerView): View => {
    const { id, name, me, host, role, playing, recording, focus, app, live } = peer
    const doing = recording ? 'Recording' : playing && 'Playing'
    const remove = (): void => page.open({ kind: 'remove', peerId: id, name })
    return html`<li class="row person">
      ${avatar(page, peer)}
      <div class="grow">
        <div class="row">
          <strong class="clipped">${name}</strong>
          ${[
            me && 'you',
            host && 'host',
            role === 'viewer' && 'viewer',
            live?.older && 'older Live',
          ]
            .filter(Boolean)
            .map((tag) => html`<span class="tag">${tag}</span>`)}
        </div>
        ${note([doing, focus].filter(Boolean).join(' · ') || app, 'clipped')}
      </div>
      ${canRemove && !me ? iconButton('close', `Remove ${name}`, remove) : nothing}
    </li>`
  }
  return section(
    'People',
    html`<ul class="card list">
      ${repeat(peers, ({ id }) => id, row)}
      ${peers.length === 1 ? html`<li>${note('Nobody else yet. Send them the link.')}</li>` : nothing}
    </ul>`,
    button('Invite…', () => page.open({ kind: 'invite' }), 'quiet'),
  )
}

export function switches(page: Page, session: SessionView): View {
  const locked = session.access === 'viewer' || session.switchesNote !== undefined
  const one = ([name, label, meaning]: (typeof SWITCHES)[number]): View => {
    const { on, by } = session.switches[name]
    return html`<button
      type="button"
      class="switch"
      role="switch"
      aria-checked=${on}
      title=${by ? `${meaning}. Switched ${on ? 'on' : 'off'} by ${by}.` : `${meaning}.`}
      ?disabled=${locked}
      @click=${page.action('session.switch', { name, on: !on })}
    >
      ${label}
    </button>`
  }
  return section(
    'Shared with everyone',
    html`<div class="card switches">${SWITCHES.map(one)}</div>
      ${note(session.switchesNote, 'warning')}`,
  )
}
