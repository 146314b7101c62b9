// What lies in a Live's preferences folder: its Control Surface slots and its log.
export * from './live-log.ts'
export * from './live-run.ts'
export * from './slot-bytes.ts'
export {
  NONE,
  OLD_SURFACE_NAME,
  PREFS_BACKUP,
  PREFS_FILE,
  SHOWN_SLOTS,
  SURFACE_NAME,
  SurfaceError,
  assertShownSlot,
  chooseSurface,
  findSurfacesIn,
  isOurSurface,
  putSlots,
  readSurfaces,
  renameSurface,
  slotsOfFile,
  slotsWith,
  tableOf,
  unsavedSurfaces,
} from './surfaces.ts'
export type { SlotTable } from './surfaces.ts'
