// Tells the person of each situation once: a key is raised again only after it was cleared.
import type { Problem, SyncContext } from '../../context/index.ts'
import { innerHere, innerNameHere, noticeNode, unitPath } from '../../render/index.ts'

/** Gets the words for the place of the node that the notice is about. */
export type NoticeText = (where: string) => string

export class OnceNotices {
  private readonly ctx: SyncContext
  private readonly said = new Map<string, Problem>()

  constructor(ctx: SyncContext) {
    this.ctx = ctx
  }

  /** Something is not heard. */
  warn(key: string, id: string, text: NoticeText): void {
    this.tell(key, id, 'plugin_render', text)
  }

  /** How a sound is heard, or what to do about it. */
  info(key: string, id: string, text: NoticeText): void {
    this.tell(key, id, 'plugin_render_info', text)
  }

  /** All is well: it is only logged. */
  done(key: string, id: string, text: NoticeText): void {
    this.tell(key, id, 'plugin_render_done', text)
  }

  has(key: string): boolean {
    return this.said.has(key)
  }

  /** What was said no longer holds: it goes. True when the key had been raised. */
  clear(key: string): boolean {
    const problem = this.said.get(key)
    if (!problem) return false
    this.said.delete(key)
    this.ctx.solved(problem)
    return true
  }

  /** It no longer holds, but may again: it goes, and isn't said anew. */
  hide(key: string): void {
    const problem = this.said.get(key)
    if (problem) this.ctx.solved(problem)
  }

  /** Clears what was said under these tags of anything but the `subjects`; a key is the tag, ":" and the subject. */
  keepOnly(tags: readonly string[], subjects: Pick<ReadonlySet<string>, 'has'>): void {
    for (const key of this.said.keys()) {
      const [tag = '', subject = ''] = key.split(':', 2)
      if (tags.includes(tag) && !subjects.has(subject)) this.clear(key)
    }
  }

  /** Clears all but what was said under these tags. */
  reset(tags: readonly string[]): void {
    for (const key of this.said.keys()) if (!tags.includes(key.split(':', 1)[0]!)) this.clear(key)
  }

  where(id: string): string {
    const { ctx } = this
    const inner = innerHere(ctx, id)
    return unitPath(ctx.client.doc, id, inner && innerNameHere(ctx, inner.rackId, inner.path))
  }

  who(maker: { id: string } | undefined): string {
    const { clientId, peers } = this.ctx.client
    if (maker && maker.id === clientId) return 'this computer'
    return peers.find((peer) => peer.clientId === maker?.id)?.name ?? 'somebody'
  }

  private tell(key: string, id: string, code: string, text: NoticeText): void {
    if (this.said.has(key)) return
    const nodeId = noticeNode(this.ctx.client.doc, id)
    const problem = { nodeId, code, message: text(this.where(id)) }
    this.said.set(key, problem)
    this.ctx.problem(problem)
  }
}
