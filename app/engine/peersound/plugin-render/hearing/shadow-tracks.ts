// Without a Player, a chain is heard on a track of its own beside the chain's, which Live's script fills
// with the renders as audio clips.
import { compareText, isFileRef, valuesEqual } from '@vantoro/core'
import type { CommandResult } from '../../../context/index.ts'
import type { ShadowUpdate } from '../../../live/index.ts'
import type { ClipRenders } from '../../../render/index.ts'
import type { RenderFiles } from '../../base/render-files.ts'
import {
  hearingMessage,
  noRoomMessage,
  nobodyRendersMessage,
  refusedFileMessage,
  shadowFailedMessage,
} from '../../messages/index.ts'
import type { CommandChannel } from '../../passes/command-channel.ts'
import type { Roles } from '../roles.ts'
import { deviceIds } from '../scope.ts'
import type { OkChain, RenderScope } from '../scope.ts'
import type { NobodyWatch } from './nobody-watch.ts'
import type { Refusals } from './refusals.ts'

const HOLD_MS = 30_000
const LONGEST_HOLD_MS = 600_000

/** Pairs of Live's id of a clip and the file that plays in its place, sorted by id. */
type ClipFiles = [clip: string, path: string][]

interface Parts {
  channel: CommandChannel
  refusals: Refusals
  nobody: NobodyWatch
  renderFiles: RenderFiles
  roles: Roles
}

export class ShadowTracks {
  private readonly scope: RenderScope
  private readonly parts: Parts
  private shadowed = new Set<string>()
  /** By track: the clips that its shadow track last accepted. */
  private readonly sent = new Map<string, ClipFiles>()
  /** Live may take a shadow track away right behind its answer, and that is heard first. */
  private readonly takenAway = new Set<string>()

  constructor(scope: RenderScope, parts: Parts) {
    this.scope = scope
    this.parts = parts
  }

  /** The tracks that have one. */
  tracks(): string[] {
    return [...this.shadowed]
  }

  /** Live's own list, by its ids. */
  adopt(liveIds: readonly string[]): void {
    this.shadowed = new Set(liveIds.map((id) => this.scope.ctx.ids.toDoc(id)))
  }

  forgetSent(): void {
    this.sent.clear()
  }

  async play(chain: OkChain): Promise<void> {
    const { ctx, model, notices } = this.scope
    const { channel, refusals, nobody, roles } = this.parts
    const { trackId, plugins } = chain
    const first = plugins[0]!.deviceId
    const { clips } = model.rendersOf(ctx.client.doc, trackId)
    const files = await this.filesOf(trackId, clips)
    const maker = roles.planOf(chain).at(-1)?.[0]
    if (files.length > 0) notices.clear(`nobody:${trackId}`)
    if (files.length > 0 || clips.length === 0 || maker) nobody.end(trackId)
    else if (nobody.isTimeToTell(trackId, deviceIds(plugins))) {
      notices.warn(`nobody:${trackId}`, first, nobodyRendersMessage)
    }
    if (files.length === 0 && !this.shadowed.has(trackId)) return

    if (valuesEqual(this.sent.get(trackId), files) || refusals.isHeld(trackId)) return
    this.takenAway.delete(trackId)
    const result = await channel.send({
      c: 'shadow',
      id: ctx.ids.toLive(trackId),
      clips: Object.fromEntries(files),
      ...refusals.retryField(trackId),
    })
    if (!result || this.takenAway.has(trackId)) return
    if (!result.ok) return this.refused(trackId, first, result)
    refusals.accepted(trackId, result.declined)
    if (result.declined) return this.forget(trackId)
    notices.clear(`room:${trackId}`)
    this.sent.set(trackId, files)
    if (files.length > 0) this.shadowed.add(trackId)
    for (const [liveId, why] of Object.entries(result.failed ?? {})) {
      const clipId = ctx.ids.toDoc(liveId)
      notices.warn(`refused:${clipId}:${why}`, clipId, (where) => refusedFileMessage(where, why))
    }
    if (result.track || result.made) {
      notices.done(`hear:${trackId}`, first, (where) => hearingMessage(where, notices.who(maker)))
    }
  }

  async drop(trackId: string): Promise<void> {
    const { ctx, notices } = this.scope
    if (!(await this.parts.channel.send({ c: 'unshadow', id: ctx.ids.toLive(trackId) }))) return
    this.forget(trackId)
    notices.clear(`hear:${trackId}`)
    this.parts.nobody.end(trackId)
  }

  onShadow({ event, id }: ShadowUpdate): void {
    const { ctx, notices, loop } = this.scope
    const { refusals } = this.parts
    const trackId = ctx.ids.toDoc(id)
    if (event === 'room') {
      refusals.hold(trackId, () => HOLD_MS, 0)
      notices.warn(`room:${trackId}`, trackId, (where) =>
        noRoomMessage(where, 'a track of the session needed the room'),
      )
    } else if (event === 'removed') {
      refusals.decline(trackId)
      ctx.log.info("the track that plays a plug-in's sound was deleted by the person", {
        track: trackId,
      })
    } else return
    this.takenAway.add(trackId)
    this.forget(trackId)
    loop.schedule(0)
  }

  /** A changed clip keeps playing its former render until the new one is made, and until it is fetched. */
  private async filesOf(trackId: string, clips: readonly ClipRenders[]): Promise<ClipFiles> {
    const { here, samples } = this.scope
    const playing = new Map(this.sent.get(trackId))
    const files: ClipFiles = []
    for (const { clip, steps } of clips) {
      const ref = steps.at(-1)?.current ?? clip.props.render
      const live = here.live(clip.id)
      if (!isFileRef(ref) || !live) continue
      const meanwhile = samples.cachedPath(ref) === null ? playing.get(live.id) : undefined
      const path = (await this.parts.renderFiles.pathOf(ref, clip.id)) ?? meanwhile
      if (path !== undefined) files.push([live.id, path])
    }
    return files.sort(([a], [b]) => compareText(a, b))
  }

  private refused(trackId: string, device: string, { code, error }: CommandResult): void {
    const { ctx, notices } = this.scope
    const { refusals } = this.parts
    const why = error || 'Live refused'
    if (code === 'no_room') {
      refusals.hold(trackId, () => HOLD_MS)
      return notices.warn(`room:${trackId}`, device, (where) => noRoomMessage(where, why))
    }
    refusals.hold(trackId, (n) => Math.min(LONGEST_HOLD_MS, HOLD_MS * 2 ** (n - 1)))
    ctx.log.warn("the track that plays a plug-in's sound could not be made", {
      track: trackId,
      code,
      error: why,
    })
    notices.warn(`shadow:${trackId}:${code}`, device, (where) => shadowFailedMessage(where, why))
  }

  private forget(trackId: string): void {
    this.shadowed.delete(trackId)
    this.sent.delete(trackId)
  }
}
