// The files of renders on the computer that hears them: fetched when they are first wanted, and played
// only when they are whole.
import type { FileRef } from '@vantoro/core'
import { damagedRenderMessage } from '../messages/index.ts'
import { FileFetches } from './file-fetches.ts'
import type { FetchScope } from './file-fetches.ts'
import type { OnceNotices } from './once-notices.ts'
import { isWholeWav } from './whole-wav.ts'

/** Far more than a song has clips: each pass asks for all of them. */
const MOST_KNOWN = 8192

interface Scope extends FetchScope {
  notices: OnceNotices
}

export class RenderFiles {
  private readonly scope: Scope
  private readonly fetches: FileFetches
  private readonly whole = new Map<string, boolean>()

  constructor(scope: Scope, fetched?: () => void) {
    this.scope = scope
    this.fetches = new FileFetches(scope, fetched, 'recreatable')
  }

  /** None while it is fetched, or when it is damaged; of that the person is told when a clip is given. */
  async pathOf(ref: FileRef, clipId?: string): Promise<string | undefined> {
    const path = this.fetches.pathOf(ref)
    if (path === undefined || this.whole.get(path) || (await this.check(path, ref))) return path
    if (clipId !== undefined)
      this.scope.notices.warn(`damaged:${ref.sha256}`, clipId, damagedRenderMessage)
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
}
