// What an invite link shows in a browser: it hands the link over to the app. The session's key stays
// behind the "#", which browsers send to nobody.
import { type Page, htmlText, pageHtml } from './page.ts'

const TITLE = 'Join a session in Vantoro'
const DESCRIPTION =
  'An invite to a Vantoro session: open it in Vantoro to make music together in Ableton Live, or get Vantoro first.'

/** A link whose key came as a query parameter works too. */
const ROOM_PAGE_SCRIPT = String.raw`
const [, key] =
  /[#&?]k=([^&#]+)/.exec(location.hash) ?? /[?&]k=([^&#]+)/.exec(location.search) ?? []
if (key === undefined) {
  document.getElementById('nokey').hidden = false
} else {
  const link = location.origin + location.pathname.replace(/\/+$/, '') + '#k=' + key
  const base64 = btoa(String.fromCharCode(...new TextEncoder().encode(link)))
  const base64url = base64.replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '')
  const open = document.getElementById('open')
  open.href = 'kestrin://join#l=' + base64url
  open.hidden = false
  location.href = open.href
}
`

export function roomPage(siteUrl: string): Page {
  return pageHtml(
    TITLE,
    `<h1>Join this session in Vantoro</h1>
<p id="nokey" hidden>This link is missing its key, the part after <code>#</code>. Copy the whole link again from where you got it.</p>
<p><a id="open" class="open" href="kestrin://join" hidden>Open Vantoro</a></p>
<p>Don't have Vantoro? <a href="${htmlText(siteUrl)}/">Download it</a>: it's free, and so is joining sessions. Then open this link again.</p>
<p>Or copy this page's whole address, including the part after <code>#</code>, and paste it under Join a session in Vantoro. That part is the session's key: it never reaches this server.</p>`,
    ROOM_PAGE_SCRIPT,
    { title: TITLE, description: DESCRIPTION, siteUrl },
  )
}
