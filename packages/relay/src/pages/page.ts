// A page that stands alone: its style inside it, at most one script, and a policy that lets nothing
// else in.
import { hash } from 'node:crypto'
import { PAGE_STYLE } from './style.ts'

export const PAGE_CSP =
  "default-src 'none'; style-src 'unsafe-inline'; base-uri 'none'; frame-ancestors 'none'"

export interface Page {
  html: string
  /** The page's Content-Security-Policy. */
  csp: string
}

/** What chat and mail programs show of a link to the page. */
export interface Preview {
  title: string
  description: string
  siteUrl: string
}

const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }

/** For text, and for attribute values in double quotes. */
export function htmlText(text: string): string {
  return text.replace(/[&<>"]/g, (character) => ESCAPES[character]!)
}

export function pageHtml(title: string, body: string, script?: string, preview?: Preview): Page {
  const html = `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${htmlText(title)}</title>
${preview ? previewMeta(preview) : ''}<style>${PAGE_STYLE}</style>
</head>
<body>
${body}
${script === undefined ? '' : `<script>${script}</script>\n`}</body>
</html>
`
  return {
    html,
    csp: script === undefined ? PAGE_CSP : `${PAGE_CSP}; script-src 'sha256-${scriptHash(script)}'`,
  }
}

function previewMeta({ title, description, siteUrl }: Preview): string {
  const image = `${siteUrl.replace(/\/+$/, '')}/img/og.png`
  const properties = [
    ['name', 'description', description],
    ['name', 'robots', 'noindex'],
    ['property', 'og:type', 'website'],
    ['property', 'og:site_name', 'Vantoro'],
    ['property', 'og:title', title],
    ['property', 'og:description', description],
    ['property', 'og:image', image],
    ['property', 'og:image:width', '1200'],
    ['property', 'og:image:height', '630'],
    ['name', 'twitter:card', 'summary_large_image'],
    ['name', 'twitter:title', title],
    ['name', 'twitter:description', description],
    ['name', 'twitter:image', image],
  ] as const
  return properties
    .map(([kind, name, value]) => `<meta ${kind}="${name}" content="${htmlText(value)}">\n`)
    .join('')
}

const scriptHash = (script: string): string => hash('sha256', script, 'base64')
