// Normalises the frames of different sockets to strings and bytes.

const OPEN_BRACE = 0x7b

export interface FrameHooks {
  text(text: string): void
  direct(bytes: Uint8Array): void
}

export class FrameReader {
  private readonly hooks: FrameHooks
  private blobs: Promise<void> = Promise.resolve()

  constructor(hooks: FrameHooks) {
    this.hooks = hooks
  }

  /** `isCurrent` tells whether the frame's socket is still the one in use. */
  read(data: unknown, isCurrent: () => boolean): void {
    if (typeof data === 'string') this.hooks.text(data)
    else if (data instanceof ArrayBuffer) this.readBytes(new Uint8Array(data))
    else if (ArrayBuffer.isView(data)) {
      this.readBytes(new Uint8Array(data.buffer, data.byteOffset, data.byteLength))
    } else if (isBlob(data)) {
      // One after the other, so that frames are handled as they arrived.
      this.blobs = this.blobs
        .then(() => data.arrayBuffer())
        .then((bytes) => {
          if (isCurrent()) this.hooks.direct(new Uint8Array(bytes))
        })
        .catch(() => {})
    } else this.hooks.text(String(data))
  }

  private readBytes(bytes: Uint8Array): void {
    // A direct frame never begins with a brace: some transports carry text as bytes.
    if (bytes[0] === OPEN_BRACE) this.hooks.text(new TextDecoder().decode(bytes))
    else this.hooks.direct(bytes)
  }
}

const isBlob = (data: unknown): data is { arrayBuffer(): Promise<ArrayBuffer> } =>
  typeof (data as { arrayBuffer?: unknown } | null)?.arrayBuffer === 'function'
