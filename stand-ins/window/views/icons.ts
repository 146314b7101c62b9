// The logo, and line icons on a grid of 16.
import { html } from 'lit-html'
import type { TemplateResult } from 'lit-html'

const PATHS = {
  undo: 'M5.5 3 2.5 6l3 3M2.5 6H10a3.5 3.5 0 0 1 0 7H7',
  redo: 'm10.5 3 3 3-3 3M13.5 6H6a3.5 3.5 0 0 0 0 7h3',
  link: 'm6.5 9.5 3-3M7.5 4.5l1-1a2.83 2.83 0 0 1 4 4l-1 1M8.5 11.5l-1 1a2.83 2.83 0 0 1-4-4l1-1',
  check: 'm3 8.5 3.5 3.5L13 4.5',
  close: 'm4 4 8 8M12 4l-8 8',
  up: 'M8 13V3M4 7l4-4 4 4',
  down: 'M8 3v10M4 9l4 4 4-4',
  info: 'M8 14A6 6 0 1 0 8 2a6 6 0 0 0 0 12ZM8 7.5V11M8 5v.1',
  warning: 'M8 2.5 14 13H2ZM8 6.5v3M8 11.2v.1',
  error: 'M8 14A6 6 0 1 0 8 2a6 6 0 0 0 0 12ZM8 5v3.5M8 11v.1',
  host: 'M8 8v.1M5.5 5.5a3.5 3.5 0 0 0 0 5M10.5 5.5a3.5 3.5 0 0 1 0 5M3.4 3.4a6.5 6.5 0 0 0 0 9.2M12.6 3.4a6.5 6.5 0 0 1 0 9.2',
  join: 'M2 8h8M7 5l3 3-3 3M9.5 2.5H13v11H9.5',
}

export type IconName = keyof typeof PATHS

export const icon = (name: IconName): TemplateResult =>
  html`<svg class="icon" viewBox="0 0 16 16" aria-hidden="true"><path d=${PATHS[name]} /></svg>`

/** Clips on three tracks, in the shape of a V. */
export const logo = html`<svg class="logo" viewBox="0 0 20 16" aria-hidden="true">
  <rect x="0" y="0" width="7" height="4" rx="1.2" fill="#e4572e" />
  <rect x="13" y="0" width="7" height="4" rx="1.2" fill="#e4572e" />
  <rect x="3" y="6" width="6" height="4" rx="1.2" fill="#e9b44c" />
  <rect x="11" y="6" width="6" height="4" rx="1.2" fill="#e9b44c" />
  <rect x="6" y="12" width="8" height="4" rx="1.2" fill="#3fc9b0" />
</svg>`
