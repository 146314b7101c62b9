// What the folder ledger asks about a share that failed, or whose file never reached the relay, while
// the storage folder was out: what Live and the session hold now, and how to take the share back.
import { isFileRef } from '@vantoro/core'
import type { DocNode, Props } from '@vantoro/core'
import {
  contentsShapeLoaded,
  fileHash,
  innerAt,
  innerSlot,
  isEmptiedLoop,
  loopHeld,
  textProp,
} from '../../context/index.ts'
import type { FailedShare, ShareAbout } from '../../context/index.ts'
import { samePath } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'
import { shareKeys, shareWord } from './share-keys.ts'

export type SharedSlot = Pick<FailedShare, 'kind' | 'docId' | 'slot'>
export type FoundEntry = FailedShare & { instance?: string }

/**
 * "same": the very object of the failed share. Else what the object in its place holds: that share's
 * value ("mine"), the session's, or another.
 */
export interface FolderFound {
  found: 'gone' | 'same' | 'mine' | 'session' | 'other' | 'unknown'
  liveId?: string
  instance?: string
}

/** What the session held before a file that this computer owes. */
export interface FolderAnnounced {
  docId: string
  prev: Props | null
  also?: Props
  sig?: string
}

export class FolderHooks {
  private readonly scope: CaptureScope

  constructor(scope: CaptureScope) {
    this.scope = scope
  }

  /** The file that the session names for the slot; undefined when the slot is gone. */
  valueOf({ kind, docId, slot }: SharedSlot): string | null | undefined {
    const [live, node] = [this.scope.liveOf(docId), this.scope.doc.get(docId)]
    if (!live || !node || (slot !== undefined && !innerAt(live, slot))) return undefined
    return fileHash(node.props[shareKeys(kind, slot, live).file])
  }

  found(entry: FoundEntry): FolderFound {
    const [live, node] = [this.scope.liveOf(entry.docId), this.scope.doc.get(entry.docId)]
    if (!live || !node) return { found: 'gone' }
    const instance = this.scope.ctx.bridge.welcome?.instance
    const sameRun = !instance || !entry.instance || instance === entry.instance
    const found = live.id === entry.liveId && sameRun ? 'same' : this.compare(entry, live, node)
    return { found, liveId: live.id, ...(instance && { instance }) }
  }

  announced(about: ShareAbout, sha256: string): FolderAnnounced | null {
    const { kind, liveId, slot } = about
    const live = this.scope.ctx.shadow.get(liveId)
    if (!live) return null
    const docId = this.scope.docIdOf(live)
    const sig = about.sig ?? shareWord(kind, slot, live)
    const nothing = { docId, prev: null, ...(sig !== undefined && { sig }) }
    const props = this.scope.doc.get(docId)?.props ?? {}
    const keys = shareKeys(kind, slot, live)
    if (fileHash(props[keys.file]) === sha256) return null
    const prev = [keys.file, ...keys.with].map((key) => [key, props[key] ?? null] as const)
    if (prev.every(([, value]) => value === null)) return nothing
    const also = Object.entries(props).filter(([key, value]) => value !== null && keys.also?.(key))
    return {
      ...nothing,
      prev: Object.fromEntries(prev),
      ...(also.length > 0 && { also: Object.fromEntries(also) }),
    }
  }

  /** Another version won: the session's is planned into the device again. */
  lost({ kind, docId, slot, base }: FailedShare): void {
    const { blobs, loops, plugins, presets } = this.scope.managers
    if (kind === 'sound')
      plugins.retake(slot === undefined ? docId : innerSlot(docId, slot), base ?? '')
    else if (kind === 'blob') blobs.forget(docId)
    else if (kind === 'loop') loops?.forget(docId)
    else if (kind === 'preset') presets.records.noteLoaded(docId, null)
  }

  withdrawal({ docId }: SharedSlot, prev: Props, also: Props = {}): Props {
    const props = this.scope.doc.get(docId)?.props ?? {}
    const unset = Object.entries(also).filter(([key]) => props[key] == null)
    return { ...prev, ...Object.fromEntries(unset) }
  }

  private compare(entry: FoundEntry, live: LiveNode, node: DocNode): FolderFound['found'] {
    const { kind, slot, sig } = entry
    if (kind === 'groove') return 'mine'
    if (kind === 'loop') {
      const bothEmpty = !loopHeld(textProp(live, '_loop') ?? '') && isEmptiedLoop(node.props)
      return bothEmpty ? 'session' : 'other'
    }
    const now = shareWord(kind, slot, live)
    if (now === undefined) return 'unknown'
    if (this.matches(entry, sig, now)) return 'mine'
    return this.isSessions(entry, live, node, now) ? 'session' : 'other'
  }

  private matches({ kind }: SharedSlot, word: string | undefined, now: string): boolean {
    if (word === undefined) return false
    if (kind === 'preset') return contentsShapeLoaded(word) === contentsShapeLoaded(now)
    return kind === 'sample' ? samePath(word, now, this.scope.ctx.computer.platform) : word === now
  }

  private isSessions(
    entry: FoundEntry,
    live: LiveNode,
    { id, props }: DocNode,
    now: string,
  ): boolean {
    const { kind, slot, was } = entry
    if (kind === 'preset') return this.matches(entry, was, now)
    if (kind !== 'sample') return shareKeys(kind, slot, live).with.some((key) => props[key] === now)
    const { samples } = this.scope.managers
    const { file } = props
    return (
      isFileRef(file) && (samples.copyOf(now) === file.sha256 || samples.ownSample(id, now, file))
    )
  }
}
