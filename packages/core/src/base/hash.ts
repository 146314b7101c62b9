// FNV-1a with 64 bits, computed in two 32-bit halves: arithmetic on BigInt for every byte would be
// fifty times slower, and every edit is hashed.

/** A 64-bit number in two unsigned 32-bit halves. */
export interface Hash64 {
  hi: number
  lo: number
}

const OFFSET_HI = 0xcbf29ce4
const OFFSET_LO = 0x84222325
// The prime is 2^40 + 435: the product is the hash times 435 plus the hash shifted left by 40.
const PRIME_LOW = 435

const encoder = new TextEncoder()
let scratch = new Uint8Array(4096)

export function hashBytes(bytes: Uint8Array, length = bytes.length): Hash64 {
  let hi = OFFSET_HI
  let lo = OFFSET_LO
  for (let i = 0; i < length; i++) {
    lo = (lo ^ bytes[i]!) >>> 0
    const product = lo * PRIME_LOW
    hi = (Math.imul(hi, PRIME_LOW) + Math.floor(product / 0x100000000) + (lo << 8)) >>> 0
    lo = product >>> 0
  }
  return { hi, lo }
}

export function hashText(text: string): Hash64 {
  // One code unit is at most three bytes of UTF-8.
  if (text.length * 3 > scratch.length) scratch = new Uint8Array(text.length * 3)
  return hashBytes(scratch, encoder.encodeInto(text, scratch).written)
}

const toBigInt = ({ hi, lo }: Hash64): bigint => (BigInt(hi) << 32n) | BigInt(lo)

export function fnv1a64Bytes(bytes: Uint8Array): bigint {
  return toBigInt(hashBytes(bytes))
}

/** The hash of the text's UTF-8 encoding. */
export function fnv1a64(text: string): bigint {
  return toBigInt(hashText(text))
}
