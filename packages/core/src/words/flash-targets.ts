// What Live outlines when a collaborator changed it: knobs, mixer controls, lanes and tracks.
import type { Doc, DocChange, DocNode } from '../document/index.ts'
import { isNestedChainKey } from '../schema/index.ts'

const MIXER_KEYS = ['volume', 'pan', 'mute', 'solo', 'arm'] as const
/**
 * Counted by different keys, not by changes: moving one knob ten times uses one place, while a
 * fifth knob of the same device gets no target.
 */
const MAX_PARAMS_PER_DEVICE = 4

export type FlashKind =
  | 'tempo'
  | 'signature'
  | (typeof MIXER_KEYS)[number]
  | 'send'
  | 'track'
  | 'param'
  | 'device'
  | 'lane'

export interface FlashTarget {
  id: string
  kind: FlashKind
  /** The return of a send, the automation target of a lane, the track of a device. */
  ref?: string
  /** The parameter of a "p:" key. */
  index?: number
  /** The setting of a device inside a rack. */
  key?: string
}

/**
 * Both halves of the time signature map to one kind, so a batch that sets sigNum and sigDen gives
 * a single target once add has dropped the repeat.
 */
const SONG_KINDS: ReadonlyMap<string, FlashKind> = new Map([
  ['tempo', 'tempo'],
  ['sigNum', 'signature'],
  ['sigDen', 'signature'],
])
const TRACK_KINDS: ReadonlyMap<string, FlashKind> = new Map<string, FlashKind>([
  ...MIXER_KEYS.map((key) => [key, key] as const),
  ['name', 'track'],
  ['color', 'track'],
])
/** Whoever loads new contents into a device changes the sound of the whole track. */
const CONTENTS_KEYS: ReadonlySet<string> = new Set(['file', 'preset', 'presetFiles', 'pluginState'])
/**
 * Three parts without a colon and then digits: "n:0a1b2c:1.0:OriginalSimpler:7" matches,
 * "n:0a1b2c:r0.0:Eq8:e.hi_quality" doesn't and counts as a setting of the inner device.
 */
const NESTED_KNOB = /^n:[^:]+:[^:]+:[^:]+:\d+$/
const PARAMETER = /^p:(\d+)$/

const isTrack = (node: DocNode | undefined): boolean =>
  node?.type === 'track' || node?.type === 'return' || node?.type === 'master'

/** What a batch's changes outline; `doc` is the document after them. */
export function flashTargets(doc: Doc, changes: readonly DocChange[]): FlashTarget[] {
  // A fresh collector for each batch, because the record of repeats and the limit on parameters
  // must start empty.
  const flashes = new Flashes(doc)
  for (const change of changes) flashes.see(change)
  return flashes.targets
}

class Flashes {
  readonly targets: FlashTarget[] = []
  private readonly doc: Doc
  private readonly seen = new Set<string>()
  /** The settings that have a target of their own, by device. */
  private readonly shown = new Map<string, Set<string>>()
  /** The devices inside racks that have one. */
  private readonly nested = new Set<string>()

  constructor(doc: Doc) {
    this.doc = doc
  }

  see(change: DocChange): void {
    switch (change.kind) {
      case 'set': {
        // The lookup uses the document after the batch, so a setting of a node that a later change
        // deleted finds nothing and is skipped.
        const node = this.doc.get(change.id)
        if (node) this.set(node, change.key)
        break
      }
      case 'splice':
        this.lane(this.doc.get(change.id))
        break
      case 'create':
      case 'delete':
        // The node comes from the change itself, as a deleted device can't be looked up any more.
        // Its track is outlined for both kinds, a lane only when it is created.
        if (change.node.type === 'device') this.track(change.node.parent)
        else if (change.kind === 'create') this.lane(change.node)
        break
      case 'move':
        if (this.doc.get(change.id)?.type === 'device') {
          // The track that gained the device and the one that lost it both changed. A parent that
          // is null or no track is dropped by track().
          this.track(change.parent)
          this.track(change.prevParent)
        }
    }
  }

  private set(node: DocNode, key: string): void {
    if (node.type === 'device') {
      this.device(node, key)
    } else if (node.type === 'song') {
      const kind = SONG_KINDS.get(key)
      if (kind) this.add({ id: node.id, kind })
    } else if (isTrack(node)) {
      const kind = TRACK_KINDS.get(key)
      if (kind) this.add({ id: node.id, kind })
      else if (key.startsWith('send:')) {
        this.add({ id: node.id, kind: 'send', ref: key.slice('send:'.length) })
      }
    }
  }

  /**
   * The order of the tests matters: knobs and chain settings inside racks must be caught before
   * the general "n:" case, which would fold them into one outline of the inner device.
   */
  private device(device: DocNode, key: string): void {
    const ref = device.parent === null ? {} : { ref: device.parent }
    if (CONTENTS_KEYS.has(key)) {
      this.track(device.parent)
    } else if (NESTED_KNOB.test(key) || isNestedChainKey(key)) {
      if (this.hasRoom(device.id, key)) this.add({ id: device.id, kind: 'param', ...ref, key })
    } else if (key.startsWith('n:')) {
      // Cutting the last part leaves the address of the inner device:
      // "n:0a1b2c:r0.0:Eq8:e.hi_quality" becomes "n:0a1b2c:r0.0:Eq8". Several settings of it thus
      // give one target, which carries the key seen first.
      const inner = `${device.id} ${key.slice(0, key.lastIndexOf(':'))}`
      if (this.nested.has(inner)) return
      this.nested.add(inner)
      this.add({ id: device.id, kind: 'device', ...ref, key })
    } else if (key.startsWith('x:') || key.startsWith('c:')) {
      // Without the key in the target, many such settings of one device fold into one outline.
      this.add({ id: device.id, kind: 'device', ...ref })
    } else {
      const index = PARAMETER.exec(key)?.[1]
      if (index !== undefined && this.hasRoom(device.id, key)) {
        this.add({ id: device.id, kind: 'param', ...ref, index: Number(index) })
      }
    }
  }

  /**
   * Claims a place for the key while there is one. A key that already has its place still gets
   * true when the device is full; add then drops the repeat.
   */
  private hasRoom(device: string, key: string): boolean {
    let shown = this.shown.get(device)
    if (!shown) this.shown.set(device, (shown = new Set()))
    if (shown.size < MAX_PARAMS_PER_DEVICE) shown.add(key)
    return shown.has(key)
  }

  private lane(node: DocNode | undefined): void {
    const target = node?.props.target
    if (node?.type === 'lane' && node.parent !== null && typeof target === 'string') {
      this.add({ id: node.parent, kind: 'lane', ref: target })
    }
  }

  private track(id: string | null): void {
    if (id !== null && isTrack(this.doc.get(id))) this.add({ id, kind: 'track' })
  }

  private add(target: FlashTarget): void {
    const { id, kind, ref, index, key } = target
    // The fields stand in a fixed order, so an index can't be mistaken for a key; JSON writes the
    // absent ones as null.
    const identity = JSON.stringify([id, kind, ref, index, key])
    if (this.seen.has(identity)) return
    this.seen.add(identity)
    this.targets.push(target)
  }
}
