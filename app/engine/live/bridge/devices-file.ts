// The status file of the script's native helper. It reports a dialog that holds up all of Live, the
// script included.
import { closeSync, openSync, readSync } from 'node:fs'
import { join } from 'node:path'
import { configDir } from '../settings/index.ts'

const DV_HEADER = 120
const DV_MAGIC = 0x4c564544
const FORMAT = 1
const RUNNING = 1
/** The first helper that reports dialogs. */
const MIN_GEN_MODAL = 190
const BEAT_FRESH_MS = 3000
const LMF_WINDOW = 1
const LMF_BOX = 2
const LMF_SAYS = 128

export const defaultDevicesFile = (dataDir = configDir()): string => join(dataDir, 'devices.bin')

/** Whether the helper of the Live with this process id says, just now, that a dialog is open. */
export function dialogInDevicesFile(file: string, pid: number, now: number): boolean {
  const header = Buffer.alloc(DV_HEADER)
  try {
    const handle = openSync(file, 'r')
    try {
      if (readSync(handle, header, 0, DV_HEADER, 0) !== DV_HEADER) return false
    } finally {
      closeSync(handle)
    }
  } catch {
    return false
  }
  const u32 = (offset: number): number => header.readUInt32LE(offset)
  const flags = u32(76)
  return (
    u32(0) === DV_MAGIC &&
    u32(4) === FORMAT &&
    u32(8) === pid &&
    u32(12) >= MIN_GEN_MODAL &&
    u32(24) === RUNNING &&
    (flags & LMF_SAYS) !== 0 &&
    (flags & (LMF_WINDOW | LMF_BOX)) !== 0 &&
    Math.abs(now - Number(header.readBigUInt64LE(88))) < BEAT_FRESH_MS
  )
}
