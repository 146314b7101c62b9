// What stands above either screen: the pending step, trouble with Live, invites and notices.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import type { AppState, Notice, NoticeAction } from '../../../app/engine/service/index.ts'
import type { Page } from '../page.ts'
import { banner, button } from './elements.ts'
import type { View } from './elements.ts'

export function alerts(page: Page, state: AppState): View {
  const { pending, session, notices } = state
  // A guest's progress says more than the step does.
  const step = pending && (pending.kind === 'leave' || !session?.joining) ? pending.step : null
  return html`${step ? banner({ level: 'busy', title: step }) : nothing} ${liveTrouble(page, state)}
  ${invitations(page, state)}
  ${repeat(
    notices,
    ({ id }) => id,
    (notice) => noticeView(page, notice),
  )}`
}

function liveTrouble(page: Page, { live, session, pending }: AppState): View {
  if (live.modal) {
    const body =
      live.modal.what === 'message'
        ? 'Answer its message to go on.'
        : 'Close the window that it has open to go on.'
    return banner({ level: 'warning', title: 'Live is waiting for you', body })
  }
  if (session || pending) return nothing
  if (live.unsupported) {
    return banner({ level: 'error', title: "This Live isn't supported", body: live.unsupported })
  }
  if (live.status === 'taken') {
    return banner({
      level: 'warning',
      title: 'Another Vantoro is connected to Live',
      body: live.detail,
      buttons: [button('Use this one instead', page.action('live.takeover'))],
    })
  }
  if (live.status === 'connected') return nothing
  return banner({
    level: 'busy',
    title: 'Open Ableton Live',
    body: live.detail,
    buttons: [
      button('Look again', page.action('live.reconnect')),
      button('Set up Live', page.action('setup.live'), 'quiet'),
    ],
  })
}

const invitedTo = (name: string | undefined, host: string | undefined): string =>
  `${host ? `${host} invites you` : "You're invited"} to ${name ? `“${name}”` : 'a session'}`

function invitations(page: Page, { opened, offer, invites, session }: AppState): View[] {
  const views: View[] = []
  // Outside a session an opened link goes straight into the join form.
  if (opened && (opened.kind === 'invite' || (session && opened.room !== session.id))) {
    views.push(
      banner({
        level: opened.kind === 'invite' ? 'busy' : 'info',
        title: invitedTo(opened.name, opened.host),
        body: opened.kind === 'invite' ? 'Opening the invite…' : 'Leave this session to join it.',
        onClose: page.action('link.dismiss', { id: opened.id }),
      }),
    )
  }
  if (session) return views
  if (offer && offer.link !== page.join.link) {
    views.push(
      banner({
        level: 'info',
        title: invitedTo(offer.name, offer.host),
        body: 'Its link is on your clipboard.',
        buttons: [button('Use the link', () => page.join.setLink(offer.link, 0))],
        onClose: page.action('offer.dismiss', { room: offer.room }),
      }),
    )
  }
  for (const { id, session: name, from, unavailable } of invites.incoming) {
    views.push(
      banner({
        level: 'info',
        title: invitedTo(name, from.name),
        body: unavailable,
        buttons: [
          unavailable ? nothing : button('Open', () => void page.join.openInvite(id)),
          button('Decline', page.action('invites.decline', { id }), 'quiet'),
        ],
      }),
    )
  }
  return views
}

function noticeView(page: Page, { id, level, title, body, action, alt, dismiss }: Notice): View {
  const close = page.action('notice.dismiss', { id })
  // The engine chose the params for this very call.
  const offer = (given: NoticeAction | undefined, look: string): View =>
    given ? button(given.label, page.action(given.command, given.params as never), look) : nothing
  return banner({
    level,
    title,
    body,
    buttons: [
      offer(action, ''),
      offer(alt, ''),
      dismiss ? button(dismiss, close, 'quiet') : nothing,
    ],
    onClose: dismiss ? undefined : close,
  })
}
