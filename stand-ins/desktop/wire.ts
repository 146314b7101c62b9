// The messages between the stand-in desktop and the browser that shows its window. Also runs there.

export type ToDesktop =
  | { t: 'invoke'; id: number; channel: string; args: unknown[] }
  | { t: 'focus'; focused: boolean }

export type ToPage =
  | { t: 'answer'; id: number; value?: unknown; error?: string }
  | { t: 'push'; channel: string; value: unknown }

const BYTES = '$bytes'

/** JSON, and bytes as well: Electron's channels carry pictures. */
export function encode(message: ToDesktop | ToPage): string {
  return JSON.stringify(message, (_key, value: unknown) => {
    const view = value instanceof ArrayBuffer ? new Uint8Array(value) : value
    if (!ArrayBuffer.isView(view)) return value
    const bytes = new Uint8Array(view.buffer, view.byteOffset, view.byteLength)
    return { [BYTES]: btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join('')) }
  })
}

export function decode<Message extends ToDesktop | ToPage>(text: string): Message {
  return JSON.parse(text, (_key, value: unknown) => {
    const bytes = (value as Record<string, unknown> | null)?.[BYTES]
    return typeof bytes === 'string' ? Uint8Array.from(atob(bytes), (c) => c.charCodeAt(0)) : value
  }) as Message
}
