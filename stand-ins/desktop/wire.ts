// The messages between the stand-in desktop and the browser that shows its window. Also runs there.

export type ToDesktop =
  | { t: 'invoke'; id: number; channel: string; args: unknown[] }
  | { t: 'focus'; focused: boolean }

/**
 * An answer has the `id` of its `invoke`, and either a value or an error. A push belongs to no
 * call.
 */
export type ToPage =
  | { t: 'answer'; id: number; value?: unknown; error?: string }
  | { t: 'push'; channel: string; value: unknown }

const BYTES = '$bytes'
const FLOATS = '$floats'

/** JSON, and arrays as well: Electron's channels carry pictures and sound. */
export function encode(message: ToDesktop | ToPage): string {
  return JSON.stringify(message, (_key, value: unknown) => {
    // An ArrayBuffer is not a view itself, so it is wrapped, and arrives as a Uint8Array.
    const view = value instanceof ArrayBuffer ? new Uint8Array(value) : value
    if (!ArrayBuffer.isView(view)) return value
    // Covers only the view's own part, which may be smaller than its buffer.
    const bytes = new Uint8Array(view.buffer, view.byteOffset, view.byteLength)
    let text = ''
    // Each byte becomes an argument of one call, and engines limit their number. 20000 bytes take
    // three rounds.
    for (let at = 0; at < bytes.length; at += 8192)
      text += Reflect.apply(String.fromCharCode, null, bytes.subarray(at, at + 8192))
    return { [view instanceof Float32Array ? FLOATS : BYTES]: btoa(text) }
  })
}

export function decode<Message extends ToDesktop | ToPage>(text: string): Message {
  return JSON.parse(text, (_key, value: unknown) => {
    // Floats fill `coded` as its default, so one check finds both kinds. Null can't be
    // destructured, hence the empty object.
    const { [FLOATS]: floats, [BYTES]: coded = floats } = (value ?? {}) as Record<string, unknown>
    if (typeof coded !== 'string') return value
    const binary = atob(coded)
    const bytes = new Uint8Array(binary.length).map((_, at) => binary.charCodeAt(at))
    // The same bytes are read four at a time: 8 bytes give 2 floats.
    return floats === undefined ? bytes : new Float32Array(bytes.buffer)
  }) as Message
}
