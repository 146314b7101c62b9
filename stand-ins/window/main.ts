// The window's page: draws every published state, and reaches the app through `kestrin` alone.
import { render } from 'lit-html'
import type { WindowApi } from '../../app/main/bridge/index.ts'
import { Page } from './page.ts'
import { appView } from './views/app.ts'

declare const kestrin: WindowApi

/** Finished transfers leave, and texts like "2 min ago" age, without a new state. */
const REDRAW_MS = 2000

const page = new Page(kestrin, () => render(appView(page), document.body))
document.body.dataset.platform = kestrin.platform
document.body.classList.toggle('title-bar-overlay', kestrin.titleBarOverlay)
page.draw()
kestrin.onState((state) => page.receive(state))
kestrin.onLend?.((event) => page.borrowed.receive(event))
setInterval(page.draw, REDRAW_MS)

addEventListener('error', ({ message, error }) => {
  void kestrin.call('diagnostics.windowError', { message, stack: (error as Error | null)?.stack })
})
