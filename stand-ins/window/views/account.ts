// Signing in with a code by e-mail, and inviting people by their address.
import { html, nothing } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import type { AppState, CallResult } from '../../../app/engine/service/index.ts'
import type { Page } from '../page.ts'
import { button, note } from './elements.ts'
import type { View } from './elements.ts'

type InviteResult = CallResult<'invites.send'>

const OUTCOMES: Record<InviteResult['status'], (who: string) => string> = {
  sent: (who) => `${who} is invited.`,
  emailed: (who) => `The link was sent to ${who}.`,
  'no-account': (who) => `${who} has no account: send them the link yourself.`,
  'no-devices': (who) => `${who} isn't signed in anywhere: send them the link yourself.`,
  failed: (who) => `${who} couldn't be invited.`,
}

/** One field and its button. Keyed, so that the next step begins empty. */
function field(
  label: string,
  action: string,
  then: (value: string) => Promise<void>,
  type = 'email',
): View {
  const submit = (event: SubmitEvent): void => {
    event.preventDefault()
    void then((event.target as HTMLFormElement).querySelector('input')!.value.trim())
  }
  return html`${keyed(
    label,
    html`<form class="row" @submit=${submit}>
      <input class="grow" type=${type} aria-label=${label} placeholder=${label} required />
      <button>${action}</button>
    </form>`,
  )}`
}

export function accountView(page: Page, { account }: AppState): View[] {
  const cancel = button('Cancel', page.action('account.cancelSignIn'), 'quiet')
  if (account?.signup) {
    return [
      note(
        `${account.signup.email} has no account yet. Making one accepts the Terms of Service and the Privacy Policy.`,
      ),
      html`<div class="row">
        ${button('Accept and sign up', page.action('account.signUp', { accept: true }))} ${cancel}
      </div>`,
    ]
  }
  if (account?.emailCode) {
    return [
      html`<div class="row">
        <p class="note grow">A code was sent to ${account.emailCode.email}.</p>
        ${cancel}
      </div>`,
      field('Code', 'Continue', (code) => page.call('account.emailVerify', { code }), 'text'),
    ]
  }
  if (account?.user) {
    return [
      html`<div class="row">
        <p class="note grow clipped">Signed in as ${account.user.email}</p>
        ${button('Sign out', page.action('account.signOut'), 'quiet')}
      </div>`,
    ]
  }
  return [
    note('Sign in to invite people by their e-mail address, and to be invited.'),
    field('Your e-mail address', 'Sign in', (email) => page.call('account.emailStart', { email })),
  ]
}

export function inviteView(page: Page, state: AppState): View {
  const send = async (email: string): Promise<void> => {
    const answer = await page.ask('invites.send', { email, access: 'edit' })
    if (!answer.ok) return page.say(answer.message ?? OUTCOMES.failed(email), true)
    const { status, name = email, reason } = answer.result!
    page.say(reason ?? OUTCOMES[status](name), status !== 'sent')
    if (status === 'sent') page.open(null)
  }
  const rekey = (): void => {
    page.open(null)
    void page.call('session.rekey')
  }
  const newLinks = html`<div class="row">
    <p class="note grow">New links keep out whoever has an old one and isn't here now.</p>
    ${button('Make new links', rekey)}
  </div>`
  return html`${state.account?.user ? field('Their e-mail address', 'Send invite', send) : accountView(page, state)}
  ${state.session?.canRemove ? newLinks : nothing}`
}
