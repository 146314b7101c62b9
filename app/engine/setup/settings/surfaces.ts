// Live starts a script only when a Control Surface slot names it. Slots are written only while no Live
// runs, since Live writes the whole file when it quits.
import { join } from 'node:path'
import { errorCode } from '@vantoro/core'
import { fileExists, readWhenFree } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { replaceWithBackup } from '../disk.ts'
import { KEPT_SLOTS, locateSurfaces, parseSurfaces, slotBytes } from './slot-bytes.ts'
import type { SaidSlots, SlotRun, SurfaceSlot } from './slot-bytes.ts'

export const PREFS_FILE = 'Preferences.cfg'
export const PREFS_BACKUP = 'Preferences.cfg.vantoro'
const SURFACE_NAME = 'Vantoro'
export const OLD_SURFACE_NAME = 'Kestrin'
/** What Live writes for an empty slot, and for a port that isn't set. */
export const NONE = 'None'
/** The file keeps one more, which is never chosen. */
const SHOWN_SLOTS = 6

const ERROR_TEXTS = {
  unreadable: "Vantoro couldn't read Live's settings to set itself up there.",
  full: "All of Live's Control Surface slots are in use.",
} as const

export class SurfaceError extends Error {
  override readonly name = 'SurfaceError'
  readonly code: keyof typeof ERROR_TEXTS

  constructor(code: keyof typeof ERROR_TEXTS) {
    super(ERROR_TEXTS[code])
    this.code = code
  }
}

export interface SlotTable {
  slots: SurfaceSlot[]
  ours: number | undefined
  free: number | undefined
}

export interface SlotsOfFile {
  bytes: Buffer
  run: SlotRun
  byLog: boolean
}

export interface ChosenSurface {
  slot: number
  /** The script that had the slot. */
  replaced: string | undefined
  changed: boolean
  found: 'log' | 'shape'
}

type Timed = Pick<Computer, 'clock'>

export const isOurSurface = (script: string): boolean =>
  script === SURFACE_NAME || script === OLD_SURFACE_NAME

function indexOf(
  slots: readonly SurfaceSlot[],
  matches: (script: string) => boolean,
): number | undefined {
  const index = slots.findIndex(({ script }) => matches(script))
  return index < 0 ? undefined : index
}

export function assertShownSlot(slot: unknown): asserts slot is number {
  if (typeof slot !== 'number' || !Number.isInteger(slot) || slot < 0 || slot >= SHOWN_SLOTS) {
    throw new RangeError('no such slot')
  }
}

export function tableOf(run: { slots: readonly SurfaceSlot[] }): SlotTable {
  const slots = run.slots.slice(0, SHOWN_SLOTS)
  const free = indexOf(slots, (script) => script === NONE)
  return { slots, ours: indexOf(slots, isOurSurface), free }
}

const slotsWith = (slots: readonly SurfaceSlot[], index: number): SurfaceSlot[] =>
  slots.with(index, { script: SURFACE_NAME, input: NONE, output: NONE })

const withCurrentName = (slots: readonly SurfaceSlot[], index: number): SurfaceSlot[] =>
  slots.with(index, { ...slots[index]!, script: SURFACE_NAME })

async function slotsOfFile(prefsDir: string, said: SaidSlots): Promise<SlotsOfFile | undefined> {
  const bytes = await readWhenFree(join(prefsDir, PREFS_FILE)).catch((error: unknown) => {
    if (errorCode(error) !== 'ENOENT') throw error
  })
  if (!bytes) return undefined
  const [logged, shaped] = [locateSurfaces(bytes, said), parseSurfaces(bytes)]
  // A log that ends in the middle of its listing shows only the first slots of the run.
  const isCut = logged && logged.slots.length < KEPT_SLOTS && logged.start === shaped?.start
  if (logged && !isCut) return { bytes, run: logged, byLog: true }
  return shaped && { bytes, run: shaped, byLog: false }
}

export const findSurfacesIn = async (
  prefsDir: string,
  said: SaidSlots,
): Promise<SurfaceSlot[] | undefined> => (await slotsOfFile(prefsDir, said))?.run.slots

export async function readSurfaces(
  prefsDir: string,
  said: SaidSlots,
): Promise<SlotTable | undefined> {
  const slots = await findSurfacesIn(prefsDir, said)
  return slots && tableOf({ slots })
}

/** The table of a Live that runs for the first time: it writes its file only when it quits. */
export async function unsavedSurfaces(
  prefsDir: string,
  said: SaidSlots,
  liveRuns: boolean,
): Promise<SlotTable | undefined> {
  if (!liveRuns || (await fileExists(join(prefsDir, PREFS_FILE)))) return undefined
  const empty = (): SurfaceSlot => ({ script: NONE, input: NONE, output: NONE })
  return tableOf({ slots: said?.length ? said : Array.from({ length: SHOWN_SLOTS }, empty) })
}

/** Writes nothing unless the new bytes read back as wanted. */
async function putSlots(
  prefsDir: string,
  { bytes, run, byLog }: SlotsOfFile,
  want: readonly SurfaceSlot[],
  computer: Timed,
): Promise<void> {
  const wanted = slotBytes(want)
  const next = Buffer.concat([bytes.subarray(0, run.start), wanted, bytes.subarray(run.end)])
  const read = byLog ? locateSurfaces(next, want) : parseSurfaces(next)
  if (read?.start !== run.start || !slotBytes(read.slots).equals(wanted)) {
    throw new SurfaceError('unreadable')
  }
  await replaceWithBackup(join(prefsDir, PREFS_FILE), join(prefsDir, PREFS_BACKUP), next, computer)
}

/** Puts the script into the given slot, else into the first free one; a slot that has it stays. */
export async function chooseSurface(
  prefsDir: string,
  slot: number | undefined,
  said: SaidSlots,
  computer: Timed,
): Promise<ChosenSurface> {
  if (slot !== undefined) assertShownSlot(slot)
  const reachesSlot = (slot ?? 0) < (said?.length ?? 0)
  const file = await slotsOfFile(prefsDir, reachesSlot ? said : undefined)
  if (!file) throw new SurfaceError('unreadable')
  const { slots } = file.run
  const found = file.byLog ? 'log' : 'shape'

  const ours = indexOf(slots, isOurSurface)
  if (ours !== undefined) {
    const changed = slots[ours]!.script !== SURFACE_NAME
    if (changed) await putSlots(prefsDir, file, withCurrentName(slots, ours), computer)
    return { slot: ours, replaced: undefined, changed, found }
  }
  slot ??= tableOf(file.run).free
  if (slot === undefined) throw new SurfaceError('full')
  const { script } = slots[slot]!
  await putSlots(prefsDir, file, slotsWith(slots, slot), computer)
  return { slot, replaced: script === NONE ? undefined : script, changed: true, found }
}

/** Gives the slot that has the script's former name the current one. */
export async function renameSurface(
  prefsDir: string,
  said: SaidSlots,
  computer: Timed,
): Promise<{ slot: number } | undefined> {
  const file = await slotsOfFile(prefsDir, said)
  const slot = file && indexOf(file.run.slots, (script) => script === OLD_SURFACE_NAME)
  if (!file || slot === undefined) return undefined
  await putSlots(prefsDir, file, withCurrentName(file.run.slots, slot), computer)
  return { slot }
}
