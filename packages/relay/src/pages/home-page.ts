// What someone sees who opens the relay's own address.
import { type Page, htmlText, pageHtml } from './page.ts'

export function homePage(siteUrl: string): Page {
  return pageHtml(
    'Vantoro relay',
    `<h1>Vantoro relay is running</h1>
<p>To run sessions through it, choose “A relay server” in the Vantoro app's Settings › Hosting, and enter this address.</p>
<p>Collaborators join with the session's invite link: clicking it opens Vantoro. Don't have Vantoro? <a href="${htmlText(siteUrl)}/">Download it</a>.</p>`,
  )
}
