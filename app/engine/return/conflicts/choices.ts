// What this computer remembers of a session's conflicts, and keeping it on disk.
import { messageOf } from '@vantoro/core'
import type { DocOp, Logger } from '@vantoro/core'

export type Side = 'mine' | 'theirs'
export type DecidedHow = 'app' | 'edit' | 'restore'

/** By conflict id. */
export interface ConflictChoices {
  /** Which version plays here. */
  ab: Map<string, Side>
  /** Versions too large for their record; the other side's stands under "<id>:theirs". */
  local: Map<string, DocOp[]>
  /** `at` is the `resolvedAt` that this computer wrote. */
  decided: Map<string, { how: DecidedHow; at: number }>
}

export type SaveChoices = (choices: ConflictChoices) => Promise<void> | undefined

export class Choices implements ConflictChoices {
  ab: ConflictChoices['ab'] = new Map()
  local: ConflictChoices['local'] = new Map()
  decided: ConflictChoices['decided'] = new Map()

  private readonly write: SaveChoices
  private readonly log: Logger
  private saving: Promise<void> = Promise.resolve()
  private isQueued = false
  /** A large version may stand nowhere else, so a failed save is tried again. */
  private isUnsaved = false

  constructor(write: SaveChoices, log: Logger) {
    this.write = write
    this.log = log
  }

  load({ ab, local, decided }: ConflictChoices): void {
    Object.assign(this, { ab, local, decided })
  }

  /** Changes made in one turn, or during a write, share the next write. */
  save(): void {
    if (this.isQueued) return
    this.isQueued = true
    this.saving = this.saving.then(async () => {
      this.isQueued = this.isUnsaved = false
      await this.write(this)?.catch((error: unknown) => {
        this.isUnsaved = true
        this.log.warn('could not save conflict choices', { error: messageOf(error) })
      })
    })
  }

  retry(): void {
    if (this.isUnsaved) this.save()
  }

  async flush(): Promise<void> {
    await this.saving
    this.retry()
    await this.saving
  }
}
