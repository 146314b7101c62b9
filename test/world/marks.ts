// Unique strings in edits, so that a test can trace what became of each one.
import { ok } from 'node:assert/strict'
import type { Peer } from './peer.ts'

interface Mark {
  peer: Peer
  id: string
  text: string
  /** Its author wrote something else in its place, deleted the node, or was sent out of the session. */
  isOver?: true
}

/** Also those within a conflict's record. */
const marksIn = (value: unknown): string[] => JSON.stringify(value).match(/mark-\d+/g) ?? []

export class Marks {
  private readonly marks: Mark[] = []
  private count = 0
  /** Everything that the relay ever committed. */
  private readonly committed = new Set<string>()

  constructor(witness: Peer) {
    this.listen(witness)
  }

  /** Nobody receives everything: a relay that came back with older data goes on from a snapshot. */
  private listen(witness: Peer): void {
    const note = (value: unknown): void => {
      for (const text of marksIn(value)) this.committed.add(text)
    }
    witness.on('batch', ({ ops }) => note(ops))
    witness.on('synced', ({ catchup, snapshot }) => note([catchup, snapshot]))
  }

  /** Notices when an author takes back their own work. */
  follow(peer: Peer): void {
    this.listen(peer)
    const end = (test: (mark: Mark) => boolean): void => {
      for (const mark of this.marks) if (mark.peer === peer && test(mark)) mark.isOver = true
    }
    peer.on('change', (change) => {
      if (change.origin !== 'local') return
      const gone = new Set<string>()
      for (const made of change.changes) {
        if (made.kind === 'delete') gone.add(made.node.id)
        else if (made.kind === 'set' && made.key === 'name') gone.add(made.id)
      }
      end(({ id }) => gone.has(id))
    })
    peer.on('error', ({ code }) => {
      if (code === 'removed') end(() => true)
    })
  }

  next(): string {
    return `mark-${this.count++}`
  }

  add(peer: Peer, id: string, text: string): void {
    this.marks.push({ peer, id, text })
  }

  /** Each is in the session, in a conflict record, superseded, or was reported as lost. */
  expectAccountedFor(): void {
    for (const { peer, id, text, isOver } of this.marks) {
      const isReported = peer.told.some(({ op }) => marksIn(op).includes(text))
      ok(
        this.committed.has(text) || isOver || isReported,
        `${peer.name}'s ${text} on ${id} is gone without a word`,
      )
    }
  }
}
