// Shares a groove as its file. Grooves don't change their file: one is shared when it is added.
import { messageOf } from '@vantoro/core'
import { fileHash, textProp } from '../../context/index.ts'
import type {
  FailedShare,
  GrooveManager,
  PackFileRef,
  Problem,
  Wanted,
} from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { plainReason } from '../../storage/index.ts'
import type { Creates } from '../intake/creates.ts'
import { pairGroove } from '../intake/pairing.ts'
import type { CaptureScope } from '../scope.ts'
import { ShareFlow } from './share-flow.ts'
import type { FlowDescription, Target } from './share-flow.ts'

/** The file that the session must still name for the new one to take its place. */
type Base = string | null

export class GrooveShares implements FlowDescription<Base, { ref: PackFileRef }> {
  readonly kind = 'groove'
  readonly failureLog = "a groove's file couldn't be shared once the folder was back"
  readonly flow: ShareFlow<Base, { ref: PackFileRef }>
  private readonly scope: CaptureScope
  private readonly grooves: GrooveManager
  private readonly creates: Creates

  constructor(scope: CaptureScope, grooves: GrooveManager, creates: Creates) {
    this.scope = scope
    this.grooves = grooves
    this.creates = creates
    this.flow = new ShareFlow(scope, this)
  }

  /** Creates the groove once its file is ready, or without one when Live can't write it. */
  shareNew(added: LiveNode): void {
    const prepare = (wanted: Wanted) => this.grooves.prepare(added, wanted)
    this.flow.startNew(added, prepare, (live, result) => {
      if ('prepared' in result) this.creates.submit(live, undefined, { file: result.prepared.ref })
      else this.shareByName(live, result.error)
    })
  }

  /** The file of a groove that was made while the app was away. */
  async fileOf(liveId: string, abort: () => boolean): Promise<PackFileRef | null> {
    const { shadow, log } = this.scope.ctx
    const live = shadow.get(liveId)
    if (live?.type !== 'groove') return null
    try {
      return (await this.grooves.prepare(live, () => !abort() && shadow.has(liveId))).ref
    } catch (error) {
      const fields = { groove: liveId, error: messageOf(error) }
      log.warn("a groove made while the app was away couldn't be written to a file", fields)
      return null
    }
  }

  /** Gives their files to grooves that the session has without one. */
  shareMade(docIds: Iterable<string>): void {
    const { scope } = this
    for (const docId of docIds) {
      const live = scope.liveOf(docId)
      if (!live || this.flow.inFlight({ live })) continue
      void this.fileOf(live.id, () => !scope.ready).then((file) => {
        const node = scope.doc.get(docId)
        if (file && node && scope.mayShare && !fileHash(node.props.file)) scope.set(docId, { file })
      })
    }
  }

  reshare(target: Target, entry?: FailedShare): boolean {
    this.flow.start(target, entry ? entry.base : fileHash(target.node.props.file), entry)
    return true
  }

  prepare({ live }: Target, _: Base, wanted: Wanted): Promise<{ ref: PackFileRef }> {
    return this.grooves.prepare(live, wanted)
  }

  fits({ node }: Target, base: Base): boolean {
    return fileHash(node.props.file) === base
  }

  shared({ node }: Target, base: Base, { ref }: { ref: PackFileRef }): void {
    if (ref.sha256 !== base) this.scope.set(node.id, { file: ref })
  }

  describeFailure({ live, node }: Target, why: string): { problem: Problem } {
    const message = `The groove “${textProp(live, 'name') ?? ''}” reaches the others by its name only (Live's browser of theirs has it, or it doesn't): Live couldn't write it to a file here (${why})`
    return { problem: { nodeId: node.id, code: 'groove_file', message } }
  }

  private shareByName(live: LiveNode, error: unknown): void {
    const { scope } = this
    const fields = { groove: live.id, error: messageOf(error) }
    scope.ctx.log.warn('a groove is shared by its name only', fields)
    if (!pairGroove(scope, live) && !this.creates.submit(live)) return
    const node = scope.nodeOf(live)
    if (!node) return
    const share: FailedShare = { kind: 'groove', docId: node.id, liveId: live.id, base: null }
    const again = this.flow.triesAgain({ live, node }, error)
    const { problem } = this.describeFailure({ live, node }, plainReason(error))
    scope.ctx.folder.shareFailed(share, error, again ? null : problem)
  }
}
