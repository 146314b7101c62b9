// The sample libraries that the session's plug-ins read: who lacks one, and how far it is shared.
import { html, nothing } from 'lit-html'
import type { SessionView } from '../../../app/engine/service/index.ts'
import { listed, size } from '../format.ts'
import type { Page } from '../page.ts'
import { button, note, progress, section } from './elements.ts'
import type { View } from './elements.ts'

type Library = NonNullable<SessionView['libraries']>['libraries'][number]
type Share = NonNullable<Library['share']>

const LACKING = ['missing', 'different', 'blocked', 'cantLoad']

const SHARE_TEXTS: Record<Share['state'], (share: Share) => string> = {
  shared: () => 'Shared by you',
  sharing: () => 'Sharing…',
  copying: ({ by }) => `Copying from ${by}…`,
  here: ({ by }) => `Shared by ${by}`,
  cant: ({ why }) => `Couldn't be copied: ${why}`,
  notShared: ({ why }) => (why ? `Not shared: ${why}` : 'Your own files, not shared'),
}

export function libraries(page: Page, session: SessionView): View {
  const row = ({ name, bytes, who, share }: Library): View => {
    const lacking = who.filter(({ status }) => LACKING.includes(status))
    const names = listed(lacking.map((person) => (person.me ? 'you' : person.name)))
    const canShare = share?.state === 'notShared' && session.access !== 'viewer'
    return html`<li class="entry">
      <div class="grow">
        <p><strong>${name}</strong> · ${size(bytes)}</p>
        ${note(names && `Doesn't play for ${names}`, 'warning')}
        ${note(share && SHARE_TEXTS[share.state](share))}
        ${share?.progress ? progress(name, share.progress.bytes, share.progress.totalBytes) : nothing}
      </div>
      ${canShare ? button('Share', page.action('content.share', { deviceId: share.deviceId })) : nothing}
    </li>`
  }
  const rows = session.libraries?.libraries.map(row) ?? []
  return rows.length > 0
    ? section(
        'Libraries',
        html`<ul class="card list">
          ${rows}
        </ul>`,
      )
    : nothing
}
