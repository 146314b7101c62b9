// The files of renders on the computer that hears them: fetched when they are first wanted, and played
// only when they are whole.
import { messageOf } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import type { Samples } from '../../capture/index.ts'
import type { SyncContext } from '../../context/index.ts'
import type { FileSync } from '../../storage/index.ts'
import { damagedRenderMessage } from '../messages/index.ts'
import type { PassLoop } from '../passes/pass-loop.ts'
import type { OnceNotices } from './once-notices.ts'
import { isWholeWav } from './whole-wav.ts'

const REFETCH_MS = 30_000
/** Far more than a song has clips: each pass asks for all of them. */
const MOST_KNOWN = 8192

interface Scope {
  ctx: SyncContext
  files: FileSync | undefined
  samples: Pick<Samples, 'cachedPath'>
  loop: PassLoop
  notices: OnceNotices
}

export class RenderFiles {
  private readonly scope: Scope
  private readonly fetched: () => void
  /** By SHA-256: when its fetch began. */
  private readonly fetching = new Map<string, number>()
  private readonly whole = new Map<string, boolean>()

  constructor(scope: Scope, fetched = () => scope.loop.schedule(0)) {
    this.scope = scope
    this.fetched = fetched
  }

  /** None while it is fetched, or when it is damaged; of that the person is told when a clip is given. */
  async pathOf(ref: FileRef, clipId?: string): Promise<string | undefined> {
    const { samples, notices } = this.scope
    const path = samples.cachedPath(ref)
    if (path === null) void this.fetchRender(ref)
    else if (this.whole.get(path) || (await this.check(path, ref))) return path
    else if (clipId !== undefined)
      notices.warn(`damaged:${ref.sha256}`, clipId, damagedRenderMessage)
    return undefined
  }

  /** A file that isn't whole is read again each time: its drive may only have been away. */
  private async check(path: string, { name }: FileRef): Promise<boolean> {
    const whole = await isWholeWav(path)
    if (!whole && !this.whole.has(path))
      this.scope.ctx.log.warn('a render is not a whole WAV file: it is not played', { name })
    if (this.whole.size >= MOST_KNOWN) this.whole.clear()
    this.whole.set(path, whole)
    return whole
  }

  private async fetchRender(ref: FileRef): Promise<void> {
    const { ctx, files } = this.scope
    const now = ctx.clock.monotonic()
    if (!files || now - (this.fetching.get(ref.sha256) ?? -Infinity) < REFETCH_MS) return
    this.fetching.set(ref.sha256, now)
    try {
      await files.fetch(ref, null, { kind: 'recreatable' })
      this.fetching.delete(ref.sha256)
      this.fetched()
    } catch (error) {
      ctx.log.warn('a render could not be fetched', { name: ref.name, error: messageOf(error) })
    }
  }
}
