// Has Live write a copy of one object at a time, while Live is quiet and within a share of its time.
import { hash } from 'node:crypto'
import { SONG_ID, messageOf } from '@vantoro/core'
import type { Doc, DocNode } from '@vantoro/core'
import { signature } from '../context/index.ts'
import { DevicePresetError } from '../live/index.ts'
import { exportForLook, normalize, takeCopy } from './copies.ts'
import type { WatchScope } from './scope.ts'
import type { WatchLook } from './watched.ts'

const CANT_COPY = new Set(['no_target', 'unsupported', 'no_file', 'fault'])
const BUSY = new Set(['busy', 'unavailable', 'lost'])

const objectsOn = (doc: Doc, track: string): DocNode[] => [
  ...doc.children(track, 'device'),
  ...doc.children(track, 'clip'),
]

export class Looker {
  readyAt = 0
  /** When Live last reported a change. */
  personAt = -Infinity
  /** Live's id. */
  selectedTrack: string | undefined
  /** Changed since their last look, in the order of their first change. */
  readonly changed = new Set<string>()

  private inFlight = false
  private nextAt = 0
  /** What was due when this routine pass was planned, the longest not looked at first. */
  private pass = new Set<string>()
  private passPlannedAt = -Infinity
  private readonly scope: WatchScope
  private readonly took: (node: DocNode, look: WatchLook) => void

  constructor(scope: WatchScope, took: (node: DocNode, look: WatchLook) => void) {
    this.scope = scope
    this.took = took
  }

  tick(): void {
    const { scope } = this
    const { now, settings, transport } = scope
    if (this.inFlight) return
    scope.since ??= scope.relayTime(this.readyAt)
    if (scope.since === undefined || now - this.readyAt < settings.startMs || now < this.nextAt)
      return
    if (transport.recording || now - this.personAt < settings.quietMs) return
    if (!scope.hooks.idle() || scope.ctx.client.pendingOps > 0) return
    const node = this.pick(transport.playing)
    if (node) void this.look(node, transport.playing ? settings.playShare : settings.idleShare)
    // Finding nothing walked the whole Set: that is worth a pause as well.
    else this.nextAt = now + settings.gapMs
  }

  /** What waits for a file is behind the session, and so may be the clips whose envelopes name such a device. */
  private behind(): Set<string> {
    const { scope } = this
    const ids = scope.samples.waiters().flatMap((id) => {
      const node = scope.node(id)
      if (node?.type !== 'device') return id
      return [id, ...scope.ctx.client.doc.children(node.parent!, 'clip').map((clip) => clip.id)]
    })
    return new Set(ids)
  }

  private qualifies(node: DocNode, behind: ReadonlySet<string>): boolean {
    const { scope } = this
    if (behind.has(node.id)) return false
    // As for the planner, a failure counts only until the node changes.
    const failure = scope.ctx.failed.get(node.id)
    if (!scope.isWatched(node) || (failure && failure === signature(node))) return false
    const live = scope.live(node.id)
    if (!live || scope.hooks.sharing(live.id)) return false
    const { changedAt = -Infinity, swappedAt = -Infinity } = scope.of(node.id)
    return scope.now - Math.max(changedAt, swappedAt) >= scope.settings.settleMs
  }

  private pick(playing: boolean): DocNode | undefined {
    const { scope } = this
    const { now, settings } = scope
    const { doc } = scope.ctx.client
    const behind = this.behind()
    for (const queue of [scope.urgent, this.changed]) {
      for (const id of queue) {
        const node = doc.get(id)
        if (node && !this.qualifies(node, behind)) continue
        if (!node || queue === scope.urgent) queue.delete(id)
        if (node) return node
      }
    }
    if (playing) return undefined

    if (this.selectedTrack !== undefined && now - this.personAt < 4 * settings.focusMs) {
      const track = scope.ctx.ids.toDoc(this.selectedTrack)
      const shown = objectsOn(doc, track).find(
        (node) => now - this.lookedAt(node) > settings.focusMs && this.qualifies(node, behind),
      )
      if (shown) return shown
    }

    const isOutdated = this.passPlannedAt < Math.max(this.readyAt, now - settings.passMs)
    if (isOutdated || this.pass.size === 0) this.planPass()
    for (const id of this.pass) {
      const node = doc.get(id)
      if (!node || !this.isDue(node)) this.pass.delete(id)
      else if (this.qualifies(node, behind)) return node
    }
    this.pass.clear()
    return undefined
  }

  /** Goes through the whole Set, which is too much to do before every look. */
  private planPass(): void {
    const { scope } = this
    const { doc } = scope.ctx.client
    const due = doc
      .children(SONG_ID)
      .flatMap(({ id }) => objectsOn(doc, id))
      .filter((node) => this.isDue(node))
      // Of two that were never looked at, the difference is NaN.
      .sort((a, b) => this.lookedAt(a) - this.lookedAt(b) || 0)
    this.pass = new Set(due.map(({ id }) => id))
    this.passPlannedAt = scope.now
  }

  private lookedAt({ id }: DocNode): number {
    const { look, failedAt = -Infinity } = this.scope.objects.get(id) ?? {}
    return Math.max(look?.at ?? -Infinity, failedAt)
  }

  private isDue(node: DocNode): boolean {
    const { now, settings, objects } = this.scope
    const isSlow = (objects.get(node.id)?.costMs ?? 0) > settings.slowMs
    return now - this.lookedAt(node) > (isSlow ? settings.slowEveryMs : settings.passMs)
  }

  private async look(node: DocNode, share: number): Promise<void> {
    const { scope } = this
    const { ctx, settings } = scope
    const { id, type } = node
    const [watched, askedAt, dx] = [scope.of(id), scope.now, scope.sigOf(node)]
    let costMs = settings.assumedCostMs
    this.inFlight = true
    try {
      const { path, us } = await exportForLook(scope, node)
      watched.costMs = costMs = us > 0 ? us / 1000 : costMs
      const xml = await takeCopy(path, scope)
      const isTooLarge = xml.length > settings.maxXml
      const text = hash('sha256', xml)
      // Most are as at the last look, and this costs more than the rest of a look.
      if (watched.copy?.text !== text)
        watched.copy = { text, norm: isTooLarge ? null : await normalize(scope, type, xml) }
      const { norm } = watched.copy
      const current = scope.node(id)
      if (!scope.running || !current || scope.objects.get(id) !== watched) return
      const touchedAt = Math.max(watched.changedAt ?? -Infinity, watched.swappedAt ?? -Infinity)
      if (touchedAt >= askedAt || scope.sigOf(current) !== dx) return
      this.changed.delete(id)
      if (isTooLarge) ctx.log.info(`watchdog: a ${type} too large to watch`, { node: id })
      if (!norm) return void (watched.unwatched = true)
      const { live, untracked, members } = norm
      const files = type === 'device' ? scope.presets.contentHere(xml) : {}
      this.took(current, { dx, live, untracked, members, at: scope.now, ...files })
    } catch (error) {
      const code = error instanceof DevicePresetError ? error.code : ''
      // One that has just left Live may come back.
      if (CANT_COPY.has(code) && scope.live(id)) watched.unwatched = true
      // One that fails every time must not hold up the others.
      if (!BUSY.has(code)) {
        this.changed.delete(id)
        watched.failedAt = scope.now
      }
      if (code === 'fault')
        ctx.log.info(`watchdog: Live can't write a copy of a ${type}: not watched`, { node: id })
      else ctx.log.debug('watchdog: a look failed', { node: id, error: messageOf(error) })
    } finally {
      this.inFlight = false
      this.nextAt = scope.now + Math.max(settings.gapMs, costMs / share)
    }
  }
}
