// The `app` scheme, which serves the window's files, and the rules that keep pages on it.
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { extname, join, resolve, sep } from 'node:path'
import { Readable } from 'node:stream'
import { byteRange } from '@vantoro/core'
import type { Desktop, Pages } from '../desktop.ts'
import type { Run } from '../run.ts'

export const PAGE_SCHEME = 'app'
export const START_PAGE = `${PAGE_SCHEME}://ui/index.html`

/** A video can only be sought in when its server answers ranges. */
const MEDIA_TYPES = new Map([
  ['.mp4', 'video/mp4'],
  ['.webm', 'video/webm'],
])

const PERMISSIONS = new Set(['clipboard-read', 'clipboard-sanitized-write'])

export function fromWindow(address: string | null, { devUrl }: Pick<Run, 'devUrl'>): boolean {
  if (address === null) return false
  if (address.startsWith(`${PAGE_SCHEME}://`)) return true
  const origin = devUrl && URL.parse(devUrl)?.origin
  return Boolean(origin) && (address === origin || address.startsWith(`${origin}/`))
}

export function lockDown({ pages, system }: Desktop, run: Run): void {
  pages.lockDown({
    mayNavigate: (url) => fromWindow(url, run),
    onOpenWindow: (url) => void (/^https?:\/\//i.test(url) && system.openInBrowser(url)),
    mayUse: (permission) => PERMISSIONS.has(permission),
  })
}

export function serveWindowFiles(pages: Pages, folder: string): void {
  const root = resolve(folder)
  pages.serve(PAGE_SCHEME, async (request) => {
    const path = decodeURIComponent(new URL(request.url).pathname)
    const file = join(root, path === '/' ? 'index.html' : path)
    const found = file.startsWith(root + sep) ? await stat(file).catch(() => null) : null
    if (!found?.isFile()) return new Response('Not found', { status: 404 })
    const type = MEDIA_TYPES.get(extname(file).toLowerCase())
    if (!type) return pages.fileResponse(file)
    return mediaResponse({ file, type, size: found.size }, request.headers.get('range'))
  })
}

function mediaResponse(
  { file, type, size }: { file: string; type: string; size: number },
  header: string | null,
): Response {
  const range = byteRange(header, size)
  const headers = new Headers({ 'Accept-Ranges': 'bytes' })
  if (range === 'unsatisfiable') {
    headers.set('Content-Range', `bytes */${size}`)
    return new Response(null, { status: 416, headers })
  }
  const { start, end } = range ?? { start: 0, end: size - 1 }
  headers.set('Content-Type', type)
  headers.set('Content-Length', String(end - start + 1))
  if (range) headers.set('Content-Range', `bytes ${start}-${end}/${size}`)
  const body = size === 0 ? null : Readable.toWeb(createReadStream(file, { start, end }))
  return new Response(body as ReadableStream | null, { status: range ? 206 : 200, headers })
}
