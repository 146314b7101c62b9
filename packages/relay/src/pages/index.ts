// What the relay shows to browsers.
export { homePage } from './home-page.ts'
export { PAGE_CSP, htmlText, pageHtml, previewMeta } from './page.ts'
export type { Page } from './page.ts'
export { ROOM_PAGE_SCRIPT, ROOM_PAGE_SCRIPT_HASH, roomPage } from './room-page.ts'
export { PAGE_STYLE } from './style.ts'
