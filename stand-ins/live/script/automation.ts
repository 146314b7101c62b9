// The part of the script that reads automation in Live's memory: every lane has a version, and each
// change names the version it starts from.
import { asText } from '../set/objects.ts'
import { valuesEqual, type Point } from '@vantoro/core'
import type { Live } from '../live.ts'
import type { Change, Lane, LiveObject } from '../set/objects.ts'
import type { Message } from './client.ts'
import type { ServiceState } from './features.ts'

interface ReportedLane {
  parent: string
  target: string
  kind: Lane['kind']
  points: readonly Point[]
  loop: number[] | null
  clip: boolean
  /** It stands in the tree as well: only its loop is this part's. */
  api: boolean
}

export class Automation {
  private wants: { clips: boolean; loops: boolean } | null = null
  /** Changes are reported only after all that there is. */
  private announced = false
  private readonly versions = new Map<string, number>()
  private readonly live: Live

  constructor(live: Live) {
    this.live = live
  }

  get running(): boolean {
    return this.wants !== null
  }

  start({ clips, loops }: { clips: boolean; loops: boolean }): Message {
    this.wants = { clips, loops: clips && loops }
    this.announced = false
    const { owners, clips: clipOwners } = this.owners()
    this.live.clock.after(0, () => this.announce())
    const remove = this.live.offers('lane-remove')
    return { ok: true, owners, ...this.wants, remove, ...(clips && { clipOwners }) }
  }

  stop(): void {
    this.wants = null
  }

  /** Every lane again. */
  announce(reset = false): void {
    if (!this.wants) return
    this.announced = true
    const { set } = this.live
    const items: Message[] = reset ? [{ k: 'reset' }] : []
    for (const lane of set.tree.allLanes()) items.push(...this.full(this.ofLane(lane)))
    if (this.wants.loops) {
      for (const object of set.tree.all()) {
        if (object.type === 'envelope') items.push(...this.full(this.ofEnvelope(object)))
      }
    }
    this.push([...items, { k: 'synced' }], true)
  }

  /** It reports nothing while it is lost, and everything once it is back. */
  reportState(state: ServiceState): void {
    this.announced = false
    if (state === 'ready') this.announce(true)
    this.live.script.push({ t: 'automation', event: 'state', state })
  }

  version(parent: string, target: string): number {
    return this.versions.get(`${parent}\0${target}`) ?? 0
  }

  /** An edit changed these; lanes are reported as they change. */
  note(changes: readonly Change[]): void {
    const items: Message[] = []
    let owners = false
    for (const change of changes) {
      if (change.what === 'lane') items.push(...this.changed(change.before, change.after))
      else if (change.what === 'added' || change.what === 'removed') {
        if (['track', 'return', 'clip'].includes(change.object.type)) owners = true
        else if (change.object.type === 'envelope' && this.wants?.loops) {
          const reported = this.ofEnvelope(change.object)
          items.push(
            ...(change.what === 'added' ? this.full(reported, true) : [this.gone(reported)]),
          )
        }
      } else if (change.what === 'inside' && change.object.type === 'envelope') {
        items.push(...this.loopChanged(this.ofEnvelope(change.object)))
      }
    }
    if (this.wants && this.announced && (items.length > 0 || owners)) this.push(items, owners)
  }

  private changed(before: Lane | null, after: Lane | null): Message[] {
    if ((before ?? after)!.clip && !this.wants?.clips) return []
    if (!after) return [this.gone(this.ofLane(before!))]
    const reported = this.ofLane(after)
    if (!before) return this.full(reported, true)
    const items: Message[] = []
    const splice = indexSplice(before.points, after.points)
    if (splice) {
      const ver0 = this.version(reported.parent, reported.target)
      const ver = this.raise(reported)
      items.push({
        k: 'splice',
        ...this.name(reported),
        ver0,
        ver,
        ...splice,
        total: after.points.length,
      })
    }
    if (after.clip && !valuesEqual(before.loop, after.loop)) {
      items.push(...this.loopChanged(reported))
    }
    return items
  }

  private full(reported: ReportedLane, isNew = false): Message[] {
    if (reported.clip && !this.wants?.clips) return []
    const ver = isNew ? this.raise(reported) : this.version(reported.parent, reported.target)
    const items: Message[] = [{ k: 'full', ...this.name(reported), ver, points: reported.points }]
    if (reported.clip && this.wants?.loops) items.push(this.loop(reported, ver, ver))
    return items
  }

  private loopChanged(reported: ReportedLane): Message[] {
    const ver0 = this.version(reported.parent, reported.target)
    const ver = this.raise(reported)
    return this.wants?.loops ? [this.loop(reported, ver0, ver)] : []
  }

  private loop({ parent, target, loop }: ReportedLane, ver0: number, ver: number): Message {
    return { k: 'loop', parent, target, ver0, ver, loop }
  }

  private gone({ parent, target, clip }: ReportedLane): Message {
    return { k: 'gone', parent, target, ...(clip && { clip }) }
  }

  private name({ parent, target, kind, clip, api }: ReportedLane): Message {
    return { parent, target, kind, ...(clip && { clip }), ...(api && { api }) }
  }

  private ofLane(lane: Lane): ReportedLane {
    return { ...lane, api: false }
  }

  private ofEnvelope({ parent, props, inside }: LiveObject): ReportedLane {
    return {
      parent: parent!,
      target: asText(props.target),
      kind: 'float',
      points: props.points as Point[],
      loop: inside?.envelopeLoop ?? null,
      clip: true,
      api: true,
    }
  }

  raise({ parent, target }: Pick<Lane, 'parent' | 'target'>): number {
    const ver = this.version(parent, target) + 1
    this.versions.set(`${parent}\0${target}`, ver)
    return ver
  }

  private owners(): { owners: string[]; clips: string[] } {
    const { tree } = this.live.set
    const tracks = tree.order('tracks')
    const owners = [...tracks, ...tree.order('returns'), 'master']
    const clips = this.wants?.clips
      ? tracks.flatMap((id) => tree.children(id, 'clip').map((clip) => clip.id))
      : []
    return { owners, clips }
  }

  private push(items: Message[], ownersToo: boolean): void {
    const lists = ownersToo ? this.owners() : null
    const { clock, options, script } = this.live
    const message = {
      t: 'lanes',
      ...(lists && { owners: lists.owners, ...(this.wants?.clips && { clips: lists.clips }) }),
      items,
    }
    if (options.lanesDelayMs === 0) script.push(message)
    else clock.after(options.lanesDelayMs, () => script.push(message))
  }
}

/** The points that differ, by index; null when none do. */
function indexSplice(
  a: readonly Point[],
  b: readonly Point[],
): { i0: number; del: number; points: Point[] } | null {
  const shorter = Math.min(a.length, b.length)
  let i0 = 0
  while (i0 < shorter && valuesEqual(a[i0]!, b[i0]!)) i0++
  if (i0 === a.length && i0 === b.length) return null
  let tail = 0
  while (tail < shorter - i0 && valuesEqual(a[a.length - 1 - tail]!, b[b.length - 1 - tail]!))
    tail++
  return { i0, del: a.length - tail - i0, points: b.slice(i0, b.length - tail) }
}
