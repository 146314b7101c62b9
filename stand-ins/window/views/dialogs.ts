// The dialogs that the person opens: their profile, leaving, and inviting or removing somebody.
import { html } from 'lit-html'
import type { AppState } from '../../../app/engine/service/index.ts'
import type { Page } from '../page.ts'
import { accountView, inviteView } from './account.ts'
import { button, modal, note, tint } from './elements.ts'
import type { View } from './elements.ts'

/** The colours that the engine accepts for a person. */
const COLORS =
  '#ff5c5c #ffa94d #ffc078 #ffd43b #69db7c #38d9a9 #63e6be #4dabf7 #748ffc #b197fc #e599f7 #f783ac'

export function localDialog(page: Page, state: AppState): View | null {
  const { dialog } = page
  if (!dialog) return null
  const close = (): void => page.open(null)
  const closing = (label: string, then: () => void, look = ''): View =>
    button(
      label,
      () => {
        close()
        then()
      },
      look,
    )
  const show = (title: string, content: unknown, buttons: View[]): View =>
    modal(page, { key: dialog.kind, title, content, buttons, onEscape: close })

  switch (dialog.kind) {
    case 'profile':
      return show(
        'How the others see you',
        [profile(page, state), accountView(page, state)],
        [button('Done', close)],
      )
    case 'invite':
      return show('Invite people', inviteView(page, state), [button('Done', close)])
    case 'forget': {
      const { id, name } = dialog
      const what = "You can't host this session again afterwards. Your Set stays as it is."
      return show(`Forget “${name}”?`, note(what), [
        button('Keep', close),
        closing('Forget', page.action('recent.forget', { id }), 'danger'),
      ])
    }
    case 'leave': {
      const { name, relay } = state.session ?? {}
      const others = relay?.local
        ? 'The session runs on this computer: the others are offline until you open it again.'
        : 'The others go on without you.'
      return show(`Leave “${name}”?`, note(`Your Set stays as it is in Live. ${others}`), [
        button('Stay', close),
        closing('Leave session', page.action('session.leave'), 'primary'),
      ])
    }
    case 'remove': {
      const remove = (ban: boolean) => async () => {
        const answer = await page.ask('session.remove', { peerId: dialog.peerId, ban })
        const text = answer.ok ? answer.result?.text : answer.message
        if (text) page.say(text, !answer.ok)
      }
      return show(
        `Remove ${dialog.name}?`,
        note('They keep the Set as it is in their Live. Unless banned, they can join again.'),
        [
          button('Cancel', close),
          closing('Ban', remove(true), 'danger'),
          closing('Remove', remove(false)),
        ],
      )
    }
  }
}

function profile(page: Page, { profile: { name, color } }: AppState): View {
  const rename = ({ target }: Event): void =>
    void page.call('profile.update', { name: (target as HTMLInputElement).value })
  const swatch = (one: string, index: number): View =>
    html`<input
      type="radio"
      name="color"
      aria-label="Colour ${index + 1}"
      style=${tint(one)}
      .checked=${one === color}
      @change=${page.action('profile.update', { color: one })}
    />`
  return html`<input aria-label="Your name" maxlength="64" .value=${name} @change=${rename} />
    <div class="swatches" role="radiogroup" aria-label="Your colour">
      ${COLORS.split(' ').map(swatch)}
    </div>`
}
