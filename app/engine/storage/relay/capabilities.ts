// How a relay takes files: a hosted one wants the large ones in parts.
import { isCount, isPlainObject } from '@vantoro/core'
import type { RelayInfo } from './answers.ts'

export interface Capabilities {
  /** The largest file it takes in one request; null for no limit. */
  singleBytes: number | null
  /** 0 when it takes no files in parts. */
  partBytes: number
}

/** What is assumed of a relay that tells nothing. */
export const OLD_RELAY: Capabilities = { singleBytes: null, partBytes: 0 }

const isSize = (value: unknown): value is number => isCount(value) && value > 0

export function capabilitiesOf({ files }: RelayInfo): Capabilities {
  const { single, parts } = isPlainObject(files) ? files : {}
  if (!isSize(parts)) return OLD_RELAY
  return { singleBytes: isSize(single) ? single : null, partBytes: parts }
}
