// Makes a drive letter point at the share store. A letter that is in use is never taken, and none is
// ever removed: a Set that reads through it may be opened without the app.
import { mkdir } from 'node:fs/promises'
import { messageOf, noopLogger } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import type { Computer } from '../../live/index.ts'
import type { Subst } from '../../storage/index.ts'
import { withinWin } from '../sandbox/index.ts'

export const SHARE_LETTERS: readonly string[] = ['W', 'V', 'Q', 'K', 'J', 'L', 'T', 'R', 'O', 'N']
/** A letter that was found to point at the store isn't looked at again for so long. */
export const TRUSTED_MS = 30_000

type LetterState = { is: 'ours' } | { is: 'free' } | { is: 'taken'; by: string }

export interface LetterFailure {
  letter: string
  kind: 'taken' | 'store' | 'refused'
  detail: string
  text: string
}

type Fault = Pick<LetterFailure, 'kind' | 'detail'>

const TEXTS: Record<LetterFailure['kind'], (letter: string, detail: string) => string> = {
  taken: (letter, detail) => `${letter}: is ${detail} on this computer`,
  store: (letter, detail) => `Vantoro's store couldn't be made for ${letter}: (${detail})`,
  refused: (letter, detail) => `Windows' subst refused ${letter}: (${detail})`,
}

const sameFolder = (a: string, b: string): boolean => withinWin(a, b) && withinWin(b, a)

const lettersText = (tried: readonly LetterFailure[]): string =>
  tried.map(({ text }) => text).join('; ')

export function noLetterText(tried: readonly LetterFailure[]): string {
  if (tried.length === 0) return 'no drive letter could be tried on this computer'
  const taken = tried.filter(({ kind }) => kind === 'taken')
  const others = tried.filter(({ kind }) => kind !== 'taken')
  if (others.length === 0) return `no drive letter is free on this computer (${lettersText(taken)})`
  const rest = taken.length > 0 ? `; and ${lettersText(taken)}` : ''
  return `Vantoro's drive letter couldn't be made on this computer: ${lettersText(others)}${rest}`
}

export class ShareDrive {
  private readonly store: string
  private readonly ops: Subst
  private readonly computer: Pick<Computer, 'clock' | 'folders'>
  private readonly log: Logger
  /** When each letter was last found to point at the store. */
  private readonly ours = new Map<string, number>()
  private readonly failed = new Map<string, LetterFailure>()
  private queue: Promise<unknown> = Promise.resolve()

  constructor(
    store: string,
    ops: Subst,
    computer: Pick<Computer, 'clock' | 'folders'>,
    log: Logger = noopLogger,
  ) {
    this.store = store
    this.ops = ops
    this.computer = computer
    this.log = log
  }

  unavailable(): string | null {
    return this.ops.unavailable()
  }

  async state(given: string): Promise<LetterState> {
    const letter = given.toUpperCase()
    const target = (await this.ops.list()).get(letter)
    if (target !== undefined)
      return sameFolder(target, this.store) ? { is: 'ours' } : { is: 'taken', by: target }
    const present = await this.ops.present(letter)
    return present ? { is: 'taken', by: `a drive (${letter}:)` } : { is: 'free' }
  }

  /** Null once the letter points at the store, else why it doesn't. Never fails. */
  async ensure(given: string): Promise<string | null> {
    const letter = given.toUpperCase()
    const unavailable = this.unavailable()
    if (unavailable) return unavailable
    // A collaborator's share may name any letter, such as that of a disk which isn't connected now.
    if (!SHARE_LETTERS.includes(letter)) return `${given} isn't one of Vantoro's drive letters`
    const seenAt = this.ours.get(letter) ?? -Infinity
    if (this.computer.clock.monotonic() - seenAt < TRUSTED_MS) return null
    const job = this.queue
      .then(() => this.make(letter))
      .catch((error: unknown): Fault => ({ kind: 'refused', detail: messageOf(error) }))
      .then((fault) => this.record(letter, fault))
    this.queue = job
    return job
  }

  async chooseLetter(
    letters = SHARE_LETTERS,
  ): Promise<{ letter: string } | { tried: LetterFailure[] }> {
    const tried: LetterFailure[] = []
    for (const letter of letters.map((given) => given.toUpperCase())) {
      if ((await this.ensure(letter)) === null) return { letter }
      const failure = this.failed.get(letter)
      if (failure) tried.push(failure)
    }
    return { tried }
  }

  private async make(letter: string): Promise<Fault | undefined> {
    const { store } = this
    if (this.computer.folders.folderOutSync(store, false))
      return { kind: 'store', detail: "Vantoro's folder can't be reached now" }
    const before = await this.state(letter)
    if (before.is === 'ours') return undefined
    if (before.is === 'taken') return { kind: 'taken', detail: before.by }
    try {
      await mkdir(store, { recursive: true })
    } catch (error) {
      return { kind: 'store', detail: messageOf(error) }
    }
    const refusal = await this.ops.map(letter, store)
    if (refusal !== null) return { kind: 'refused', detail: refusal }
    const after = await this.state(letter)
    if (after.is !== 'ours') {
      const found = after.is === 'taken' ? `${letter}: is ${after.by}` : "the letter isn't there"
      return { kind: 'refused', detail: `it said nothing, and ${found}` }
    }
    this.log.info("Kestrin's drive letter made", { letter, store })
    return undefined
  }

  private record(letter: string, fault: Fault | undefined): string | null {
    if (!fault) {
      this.ours.set(letter, this.computer.clock.monotonic())
      this.failed.delete(letter)
      return null
    }
    const text = TEXTS[fault.kind](letter, fault.detail)
    if (text !== this.failed.get(letter)?.text)
      this.log.info("Kestrin's drive letter couldn't be made", {
        letter,
        ...fault,
        store: this.store,
      })
    this.ours.delete(letter)
    this.failed.set(letter, { letter, ...fault, text })
    return text
  }
}
