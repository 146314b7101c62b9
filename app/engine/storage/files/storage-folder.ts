// The folder of the shared files, which may lie on a drive that comes and goes. With a space gate, what
// writes into it waits for the drive, and for space on it; without one, nothing waits.
import { resolve, sep } from 'node:path'
import { PlaceGoneError, goneCode, missingWaitText } from '../place/index.ts'
import type { MissingWhy, PlaceMissing } from '../place/index.ts'
import type { FilesPlace, WriteGate, WaitInfo } from '../space/index.ts'
import { SingleFlight } from './single-flight.ts'

/** What the session's other work asks about the folder. */
export interface FolderWatch {
  /** The folder is missing now. */
  out(): boolean
  /** Why, as part of a sentence about what happened meanwhile; null when it isn't missing. */
  words(): string | null
  /** The path is the folder or lies in it. */
  holds(path: string): boolean
  look(): Promise<'fine' | 'out' | 'slow'>
  /** Calls back after each probe of the folder; returns the function that unsubscribes. */
  answered(listener: (missing: boolean) => void): () => void
  /** The session was left or has ended. */
  left(): boolean
}

const WAS_OUT: Record<MissingWhy, (drive: string) => string> = {
  drive: (drive) => `${drive} wasn't connected`,
  denied: (drive) => `Vantoro couldn't use ${drive}`,
  unanswering: (drive) => `${drive} wasn't answering`,
  folder: () => "the folder with Vantoro's files wasn't there",
}

interface WaitingFile {
  sha256: string
  name: string
  size: number
}

export class StorageFolder {
  readonly path: string
  readonly gate: WriteGate | undefined
  readonly watch: FolderWatch | undefined
  /** Ends every wait, when the session is left or ends. */
  readonly leaving: AbortSignal
  private readonly joined = new SingleFlight()
  /** The paths whose write waits, for each content. */
  private readonly waits = new Map<string, string[]>()

  constructor(path: string, gate: WriteGate | undefined, leaving: AbortSignal) {
    this.path = path
    this.gate = gate
    this.leaving = leaving
    if (gate?.place) this.watch = this.watchOf(gate.place)
  }

  /** The content's write waits because the folder can't be used. */
  waitsForFolder(sha256: string): boolean {
    return (this.waits.get(sha256) ?? []).some((path) => this.isOut(path))
  }

  isOut(path: string): boolean {
    const place = this.gate?.place
    return place !== undefined && (place.missingFor(path) !== null || place.unusableFor(path))
  }

  /** Notes that the content waits to be written to the path, for as long as `wait` lasts. */
  async noting<T>(sha256: string, path: string, wait: () => Promise<T>): Promise<T> {
    const paths = this.waits.get(sha256) ?? []
    paths.push(path)
    this.waits.set(sha256, paths)
    try {
      return await wait()
    } finally {
      paths.splice(paths.indexOf(path), 1)
      if (paths.length === 0) this.waits.delete(sha256)
    }
  }

  /** Resolves once the folder can be used for the path; `tell` gets the reason when that takes long. */
  untilUsable(
    { sha256, name, size }: WaitingFile,
    path: string,
    tell: (why: string) => void = () => {},
  ): Promise<void> {
    const onWait = ({ missing }: WaitInfo): void => {
      if (missing) tell(`${missingWaitText(missing)}.`)
    }
    const options = { signal: this.leaving, name, size, onWait }
    return this.joined.run(`held:${sha256}`, () =>
      this.noting(sha256, path, async () => this.gate?.whenReachable(path, options)),
    )
  }

  /** The error, or that the folder is missing when that explains it. `look`: it may have gone just now. */
  async explain(error: unknown, path: string, look = true): Promise<unknown> {
    const place = this.gate?.place
    if (error instanceof PlaceGoneError || !place || !goneCode(error)) return error
    if (look && !place.missingFor(path)) await place.check().catch(() => {})
    const missing = place.missingFor(path)
    return missing ? new PlaceGoneError(missing, error) : error
  }

  private watchOf(place: FilesPlace): FolderWatch {
    const folder = resolve(this.path).toLowerCase()
    const missing = (): PlaceMissing | null => place.missingFor(this.path)
    return {
      out: () => missing() !== null,
      words: () => {
        const now = missing()
        return now && WAS_OUT[now.why](now.drive)
      },
      holds: (path) => `${resolve(path).toLowerCase()}${sep}`.startsWith(`${folder}${sep}`),
      look: async () => {
        try {
          await place.check()
        } catch {
          return 'slow'
        }
        if (!place.definite) return 'slow'
        return missing() ? 'out' : 'fine'
      },
      answered: (listener) => place.on('answer', listener),
      left: () => this.leaving.aborted,
    }
  }
}
