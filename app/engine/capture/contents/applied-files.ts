// Which of the session's files each device holds in this Live, and Live's words for it.

export class AppliedFiles {
  private readonly applied = new Map<string, { sha?: string; word: string | undefined }>()
  private readonly known = new Map<string, string>()

  knownOf(id: string): string | undefined {
    return this.known.get(id)
  }

  noteKnown(id: string, word: string): void {
    this.known.set(id, word)
  }

  appliedOf(id: string): string | undefined {
    return this.applied.get(id)?.sha
  }

  appliedWordOf(id: string): string | undefined {
    return this.applied.get(id)?.word
  }

  noteApplied(id: string, sha: string, word?: string): void {
    this.applied.set(id, { sha, word })
    if (word !== undefined) this.known.set(id, word)
  }

  /** The next plan puts the session's file in again. */
  giveAgain(id: string): void {
    delete this.applied.get(id)?.sha
  }

  forget(id: string): void {
    this.applied.delete(id)
    this.known.delete(id)
  }
}
