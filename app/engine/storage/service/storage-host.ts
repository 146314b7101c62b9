// What the storage service needs of the engine around it.
import type { Logger } from '@vantoro/core'
import type { StoredStorage, Welcome } from '../../live/index.ts'
import type { StorageSettings } from '../cleanup/index.ts'
import type { PlaceState } from '../place/index.ts'

export interface StorageNotice {
  level: 'info' | 'warning' | 'error'
  title: string
  body: string
  action?: {
    label: string
    command: 'storage.choose' | 'storage.clean'
    params?: Record<string, string>
  }
}

export interface StorageHost {
  log: Logger
  /** Returns its id. */
  notice(notice: StorageNotice): string
  dismiss(id: string): void
  /** The view may have changed. */
  changed(): void
  settings(): StorageSettings
  /** The `storage` record of app.json. */
  stored(): StoredStorage
  /** Replaces that record, by one made from the record as it is when the write's turn comes. */
  save(update: (stored: StoredStorage) => StoredStorage): Promise<void>
  running(): {
    room: string
    name: string
    /** Without notes, which name no files. */
    doc(): Iterable<unknown>
    live(): Iterable<unknown>
  } | null
  live(): Pick<Welcome, 'set' | 'player'> | null
  sessionName(room: string): string | undefined
  /** By room: those that the person can open again. */
  listedSessions(): Promise<ReadonlySet<string>>
  placeChanged(now: PlaceState, before: PlaceState): void
  /** A move or a choice has ended. */
  placeFree(): void
}
