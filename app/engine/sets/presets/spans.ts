// Presets are edited by position: what isn't touched stays as Live wrote it, and no character of a
// path is ever taken for a replacement pattern.

export interface Span {
  start: number
  end: number
}

export interface SpanEdit extends Span {
  text: string
}

/** The text, or its part `within`, with the edits made. They must be in order and not overlap. */
export function replaceSpans(
  xml: string,
  edits: readonly SpanEdit[],
  within: Span = { start: 0, end: xml.length },
): string {
  let result = ''
  let copied = within.start
  for (const { start, end, text } of edits) {
    result += xml.slice(copied, start) + text
    copied = end
  }
  return result + xml.slice(copied, within.end)
}
