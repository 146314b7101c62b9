// Base64url without padding and without the platform's help.

const ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_'

export function toB64url(bytes: Uint8Array): string {
  let text = ''
  let held = 0
  let bits = 0
  for (const byte of bytes) {
    held = (held << 8) | byte
    bits += 8
    // At most 4 bits are left from earlier bytes, so `held` stays within 12 bits.
    while (bits >= 6) {
      bits -= 6
      text += ALPHABET[held >> bits]
      held &= (1 << bits) - 1
    }
  }
  // The last bits are filled up with zeros on the right: after fb ff, 1111 is left and becomes
  // 111100, or 60, which is "8".
  return bits > 0 ? text + ALPHABET[held << (6 - bits)] : text
}

/** The bytes of a base64url text; characters outside the alphabet are skipped. */
export function fromB64urlBytes(text: string): Uint8Array<ArrayBuffer> {
  const values: number[] = []
  for (const character of text) {
    const value = ALPHABET.indexOf(character)
    if (value >= 0) values.push(value)
  }
  // Rounded down, as bits that don't fill a byte are dropped: three characters give two bytes, one
  // gives none.
  const bytes = new Uint8Array(Math.floor((values.length * 6) / 8))
  let held = 0
  let bits = 0
  let at = 0
  for (const value of values) {
    held = (held << 6) | value
    bits += 6
    if (bits < 8) continue
    bits -= 8
    bytes[at++] = held >> bits
    held &= (1 << bits) - 1
  }
  return bytes
}
