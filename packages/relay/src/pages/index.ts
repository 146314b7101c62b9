// What the relay shows to browsers.
export { homePage } from './home-page.ts'
export type { Page } from './page.ts'
export { roomPage } from './room-page.ts'
