// What lies in a Live's preferences folder: its Control Surface slots and its log.
export * from './live-log.ts'
export * from './live-run.ts'
export * from './slot-bytes.ts'
export {
  NONE,
  OLD_SURFACE_NAME,
  PREFS_BACKUP,
  PREFS_FILE,
  SurfaceError,
  assertShownSlot,
  chooseSurface,
  findSurfacesIn,
  readSurfaces,
  renameSurface,
  unsavedSurfaces,
} from './surfaces.ts'
export type { SlotTable } from './surfaces.ts'
