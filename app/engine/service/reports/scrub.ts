// Takes out of a problem report whatever could name a person, a song or a session.

const DETAIL_MAX = 300
/** A server may send any length, and some patterns take four times as long for twice the text. */
const SCRUBBED_MAX = 2000
export const FIELD_MAX = 64

const NAME = String.raw`[^\\/:*?"<>|\r\n]`
const FOLDER = String.raw`${NAME}+[\\/]`
/** A file right in the home folder or on a drive has a private name, too. */
const PATH = new RegExp(
  String.raw`(?:(?:\b[A-Za-z]:|~)[\\/](?:${FOLDER})*|[\\/](?:${FOLDER})+)` +
    String.raw`(?:${NAME}*\.[A-Za-z\d]{1,8}\b|\S*)`,
  'g',
)

/** In this order. */
const SCRUBS: readonly [pattern: RegExp, replacement: string][] = [
  // oxlint-disable-next-line no-control-regex
  [/[\u0000-\u001F\u007F]+/g, ' '],
  [/[a-z][a-z\d+.-]*:\/\/[^\s"'<>]*/gi, '<url>'],
  [/[\w.%+-]+@[a-z\d.-]+\.[a-z]{2,}/gi, '<email>'],
  // An apostrophe inside a word opens nothing: "couldn't open 'My Song'".
  [/(?<!\w)'(?:[^']|(?<=\w)'(?=\w))*'|"[^"]*"|“[^”]*”|‘[^’]*’/g, "'…'"],
  [PATH, '<path>'],
  [/\b0x[\da-f]{5,}\b/gi, '0x…'],
  [/\b[\da-f]{16,}\b/gi, '…'],
  [/[\w-]{24,}/g, '…'],
  [/\d{6,}/g, '…'],
  [/\s+/g, ' '],
]

/** A longer text is left out whole: cut, a quoted name would lose its closing quote and be sent. */
export function scrubDetail(text: string, homeDir: string): string {
  if (text.length > SCRUBBED_MAX) return '(a long text)'
  return SCRUBS.reduce(
    (scrubbed, [pattern, replacement]) => scrubbed.replace(pattern, replacement),
    homeDir ? text.replaceAll(homeDir, '~') : text,
  )
    .trim()
    .slice(0, DETAIL_MAX)
}

export const telemetryField = (text: string): string =>
  (text.replaceAll(/[^\w.:/-]+/g, '_').replaceAll(/^_+|_+$/g, '') || 'unknown').slice(0, FIELD_MAX)
