// Lent and borrowed plug-ins, which only development builds have.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import type { LendView, SessionView } from '../../../app/engine/service/index.ts'
import type { Page } from '../page.ts'
import { button, note, section } from './elements.ts'
import type { View } from './elements.ts'

type Plugin = LendView['plugins'][number]
type Borrow = NonNullable<Plugin['borrow']>

const KEYS = { C: 60, D: 62, E: 64, F: 65, G: 67, A: 69, B: 71 }

const SANDBOX_NOTES = {
  files: "The plug-in wanted a file that it may not read on the lender's computer.",
  program: "The plug-in wanted to start a program, which it may not do on the lender's computer.",
}

const STATUS: Record<Borrow['state'], (borrow: Borrow) => string | undefined> = {
  asked: ({ lenderName }) => `Waiting for ${lenderName} to say yes…`,
  opening: ({ lenderName }) => `Opening on ${lenderName}'s computer…`,
  open: ({ lenderName, rtt }) =>
    `Runs on ${lenderName}'s computer${rtt === undefined ? '' : ` · ${rtt} ms`}`,
  closed: ({ why }) => why && `Not open: ${why}.`,
}

const row = (title: string, text: string | undefined, ...buttons: View[]): View =>
  html`<div class="row">
    <div class="grow"><strong>${title}</strong> ${note(text)}</div>
    ${buttons}
  </div>`

export function lending(page: Page, { lend }: SessionView): View {
  if (!lend) return nothing
  const { on, lendable, asks, plugins } = lend
  const own = [
    ...asks.map(({ from, name, deviceId, where }) =>
      row(
        where,
        `${name} asks to use it.`,
        button('Say no', page.action('lend.decline', { from, deviceId })),
      ),
    ),
    ...lend.lending.map(({ deviceId, where, by }) =>
      row(
        where,
        `${by} is using it.`,
        button('Stop lending', page.action('lend.stop', { deviceId })),
      ),
    ),
  ]
  return section(
    'Plug-ins',
    own.length + plugins.length === 0
      ? nothing
      : html`<ul class="card list">
          ${own.map((one) => html`<li>${one}</li>`)}
          ${repeat(
            plugins,
            ({ deviceId }) => deviceId,
            (plugin) => html`<li>${borrowable(page, plugin)}</li>`,
          )}
        </ul>`,
    on || lendable > 0 ? toggle('Lend mine', on, page.action('lend.set', { on: !on })) : nothing,
  )
}

const toggle = (label: string, on: boolean, onClick: () => void): View =>
  html`<button type="button" class="switch" role="switch" aria-checked=${on} @click=${onClick}>
    ${label}
  </button>`

function borrowable(page: Page, { deviceId, where, lenders: [lender], borrow }: Plugin): View {
  const status = borrow && STATUS[borrow.state](borrow)
  if (borrow && borrow.state !== 'closed') {
    return html`${row(where, status, button('Close', page.action('lend.close', { deviceId })))}
    ${borrow.state === 'open' ? borrowedWindow(page, deviceId, borrow) : nothing}`
  }
  if (!lender) return row(where, status ?? 'Nobody can lend it now.')
  const open = page.action('lend.open', { deviceId, lenderId: lender.id })
  const label = lender.on ? 'Open' : `Ask ${lender.name}`
  return row(where, status ?? `${lender.name} has this plug-in.`, button(label, open))
}

function borrowedWindow({ borrowed }: Page, deviceId: string, borrow: Borrow): View {
  const { playing, box } = borrow
  const key = ([name, pitch]: [string, number]): View => {
    const press = ({ target, pointerId }: PointerEvent): void => {
      ;(target as Element).setPointerCapture(pointerId)
      if (!playing) borrowed.play(deviceId, true)
      borrowed.note(deviceId, pitch, true)
    }
    const lift = (): void => borrowed.note(deviceId, pitch, false)
    return html`<button type="button" @pointerdown=${press} @lostpointercapture=${lift}>
      ${name}
    </button>`
  }
  return html`<div class="borrowed">
    ${borrowed.canvasOf(deviceId)}
    <div class="buttons">
      ${toggle('Listen', playing, () => borrowed.play(deviceId, !playing))}
      ${Object.entries(KEYS).map(key)}
    </div>
    ${note(box && `${box.title}: ${box.text}`, 'warning')}
    ${note(borrow.note && SANDBOX_NOTES[borrow.note.code], 'warning')}
  </div>`
}
