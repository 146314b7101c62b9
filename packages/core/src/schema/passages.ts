// Keys of passages: the file of each stretch of a device's sound, kept where it plays.
import { isValidId } from '../base/index.ts'
import { FILE_REF } from './specs.ts'
import type { KeyFamily } from './types.ts'

export const PASSAGE_PREFIX = 'pas@'
export const MAX_PASSAGES = 4096

const NUMBER = /^(?:0|[1-9][0-9]{0,3})$/

export const passageKey = (node: string, k: number): string => `${PASSAGE_PREFIX}${node}.${k}`

/** The device and the passage's number, from the part behind the prefix. */
export function parsePassageSuffix(suffix: string): { node: string; k: number } | null {
  const dot = suffix.lastIndexOf('.')
  const node = suffix.slice(0, Math.max(dot, 0))
  const digits = suffix.slice(dot + 1)
  if (!isValidId(node) || !NUMBER.test(digits) || Number(digits) >= MAX_PASSAGES) return null
  return { node, k: Number(digits) }
}

export const passages: KeyFamily = {
  prefix: PASSAGE_PREFIX,
  suffix: (rest) => parsePassageSuffix(rest) !== null,
  spec: FILE_REF,
}
