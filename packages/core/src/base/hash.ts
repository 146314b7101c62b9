// FNV-1a with 64 bits, computed in two halves: every edit is hashed, and arithmetic on a BigInt for
// each byte would take thirty times as long.

/** An unsigned 64-bit number as the bits of two 32-bit integers, which may therefore be negative. */
export interface Hash64 {
  readonly hi: number
  readonly lo: number
}

export const ZERO_HASH: Hash64 = { hi: 0, lo: 0 }

const OFFSET_HI = 0xcbf29ce4 | 0
const OFFSET_LO = 0x84222325 | 0
// The prime is 2^40 + 435: the product is the hash times 435 plus the hash shifted left by 40.
const PRIME_LOW = 435

const encoder = new TextEncoder()
const scratch = new Uint8Array(32_768)

/** Continues from `start` when the bytes are the next part of something longer. */
export function hashBytes(bytes: Uint8Array, length = bytes.length, start?: Hash64): Hash64 {
  let hi = start ? start.hi : OFFSET_HI
  let lo = start ? start.lo : OFFSET_LO
  for (let i = 0; i < length; i++) {
    lo ^= bytes[i]!
    // What the product of the low half carries over, without leaving 32 bits.
    const carry = ((lo >>> 16) * PRIME_LOW + (((lo & 0xffff) * PRIME_LOW) >>> 16)) >>> 16
    hi = (Math.imul(hi, PRIME_LOW) + carry + (lo << 8)) | 0
    lo = Math.imul(lo, PRIME_LOW)
  }
  return { hi, lo }
}

export function hashText(text: string, start?: Hash64): Hash64 {
  let { read, written } = encoder.encodeInto(text, scratch)
  let hash = hashBytes(scratch, written, start)
  for (let at = read; at < text.length; at += read) {
    ;({ read, written } = encoder.encodeInto(text.slice(at), scratch))
    hash = hashBytes(scratch, written, hash)
  }
  return hash
}

export function addHashes(a: Hash64, b: Hash64): Hash64 {
  const lo = (a.lo >>> 0) + (b.lo >>> 0)
  return { hi: (a.hi + b.hi + (lo > 0xffffffff ? 1 : 0)) | 0, lo: lo | 0 }
}

export function subtractHashes(a: Hash64, b: Hash64): Hash64 {
  const lo = (a.lo >>> 0) - (b.lo >>> 0)
  return { hi: (a.hi - b.hi - (lo < 0 ? 1 : 0)) | 0, lo: lo | 0 }
}

const hexHalf = (half: number): string => (half >>> 0).toString(16).padStart(8, '0')

/** 16 lowercase hexadecimal digits. */
export const hashHex = ({ hi, lo }: Hash64): string => hexHalf(hi) + hexHalf(lo)

export const hashToBigInt = ({ hi, lo }: Hash64): bigint =>
  (BigInt(hi >>> 0) << 32n) | BigInt(lo >>> 0)

export const fnv1a64Bytes = (bytes: Uint8Array): bigint => hashToBigInt(hashBytes(bytes))

/** The hash of the text's UTF-8 encoding. */
export const fnv1a64 = (text: string): bigint => hashToBigInt(hashText(text))
