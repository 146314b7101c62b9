// A cheap scan of a client's message before it is parsed. Parsing 16 MiB of opening brackets takes
// seconds and half a gigabyte, in which nobody in any session is served.
import { isPlainObject, isValidId, parseJson } from '@vantoro/core'

// The deepest valid message, a property's value nested as far as it may, has 35 levels.
const MAX_NESTING = 64
// Shorter texts are parsed in no time, whatever they hold.
const SHORT_TEXT = 65_536

const QUOTE = 0x22
const BACKSLASH = 0x5c
// "[" and "{" differ in this one bit, and so do "]" and "}".
const BRACE_BIT = 0x20
const OPENING = 0x7b
const CLOSING = 0x7d

export function isNestedTooDeep(text: string): boolean {
  if (text.length <= SHORT_TEXT) return false
  let depth = 0
  let inString = false
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at)
    if (code === QUOTE) inString = !inString
    else if (inString) at += code === BACKSLASH ? 1 : 0
    else if ((code | BRACE_BIT) === CLOSING) depth--
    else if ((code | BRACE_BIT) === OPENING && ++depth > MAX_NESTING) return true
  }
  return false
}

const BATCH_HEAD = /^\{"t":"ops","b":"([^"\\]*)"/

/** The id of the batch in a text that is refused, so that the answer can name it. */
export function batchIdOf(text: string, isFlood: boolean): string | null {
  // Long texts and a flood must not cost a parse each: their beginning has to do.
  const isParsed = text.length <= SHORT_TEXT && !isFlood
  const b = isParsed ? parsedBatchId(text) : BATCH_HEAD.exec(text)?.[1]
  return isValidId(b) ? b : null
}

function parsedBatchId(text: string): unknown {
  const message = parseJson(text)
  return isPlainObject(message) && message.t === 'ops' ? message.b : undefined
}
