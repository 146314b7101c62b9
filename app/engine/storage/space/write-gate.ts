// The gate for every large write: it admits one once its disk has space and the folder of the shared
// files can be reached.
import type { PlaceMissing } from '../place/index.ts'

/** An admitted write, counted against its disk until released. */
export interface SpaceGrant {
  /** Takes effect once. */
  release(): void
}

/** For a write that counts against no disk. */
export const NO_GRANT: SpaceGrant = { release() {} }

/** Why a write waits: its disk is short of space or, with `missing`, its folder is unreachable. */
export interface WaitInfo {
  disk: string
  free: number
  /** The bytes that are short. */
  need: number
  missing?: PlaceMissing
}

export interface WaitOptions {
  /** Ends the wait with the signal's reason. */
  signal?: AbortSignal
  /** The file, as the person knows it. */
  name?: string
  /** Called whenever there is another reason to wait. */
  onWait?: (why: WaitInfo) => void
}

export interface WriteGate {
  /** Where the shared files are, when someone watches that folder. */
  readonly place?: FilesPlace | undefined
  /**
   * Resolves once a write of that many bytes may go on. Files that a Set needs ("set") go before those
   * of any other kind. `full` counts how often in a row this write has filled its disk.
   */
  whenFits(
    path: string,
    size: number,
    kind: string,
    options?: WaitOptions & { full?: number },
  ): Promise<SpaceGrant>
  /** Resolves once the folder of the shared files can be used for the path. */
  whenReachable(path: string, options?: WaitOptions & { size?: number }): Promise<void>
  /** Whether the write would fit now. With a hold, a refused one counts as waiting until it is dropped. */
  allows(path: string, size: number, hold?: { id: string; name?: string }): Promise<boolean>
  drop(holdId: string): void
}

/** What is known of the folder of the shared files, which may lie on a drive that comes and goes. */
export interface FilesPlace {
  /** Why the path's folder is missing; null when it isn't, or when the path lies elsewhere. */
  missingFor(path: string): PlaceMissing | null
  /** The path's folder is there but doesn't answer in time. */
  unusableFor(path: string): boolean
  /** The last probe had a definite result. */
  readonly definite: boolean
  check(): Promise<unknown>
  /** After every definite answer: whether the folder is missing. */
  on(event: 'answer', listener: (missing: boolean) => void): () => void
}
