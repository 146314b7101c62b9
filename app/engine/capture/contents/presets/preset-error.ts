// Why a device's contents couldn't be prepared for sharing.
import { DEVICE_GONE, PASSING_CODES, ShareError } from '../manager-parts.ts'

/**
 * Its code is "unavailable", "timeout", "fault", "faulted", "failed", "cancelled", "unreadable",
 * "unwritable", "too_big", or the one with which Live refused.
 */
export class PresetError extends ShareError {}

export const TRY_AGAIN: ReadonlySet<unknown> = new Set([...PASSING_CODES, 'no_target'])

export function assertWanted(wanted: () => boolean): void {
  if (!wanted()) throw new PresetError('cancelled', DEVICE_GONE)
}
