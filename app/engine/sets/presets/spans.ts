// Presets are edited by position: what isn't touched stays as Live wrote it, and no character of a
// path is ever taken for a replacement pattern.

export interface Span {
  start: number
  end: number
}

export interface SpanEdit extends Span {
  text: string
}

/** Like `replace`, which copies a large Set also when every match stays as it is. */
export const replaceEach = (
  xml: string,
  pattern: RegExp,
  replace: (match: RegExpExecArray) => string,
): string =>
  replaceSpans(
    xml,
    Array.from(xml.matchAll(pattern), (match) => {
      const { index: start } = match
      return { start, end: start + match[0].length, text: replace(match) }
    }),
  )

/** The text, or its part `within`, with the edits made. They must be in order and not overlap. */
export function replaceSpans(
  xml: string,
  edits: readonly SpanEdit[],
  within: Span = { start: 0, end: xml.length },
): string {
  let result = ''
  let copied = within.start
  for (const { start, end, text } of edits) {
    // With no real edit, nothing is copied.
    if (text.length === end - start && xml.startsWith(text, start)) continue
    result += xml.slice(copied, start) + text
    copied = end
  }
  return result + xml.slice(copied, within.end)
}
