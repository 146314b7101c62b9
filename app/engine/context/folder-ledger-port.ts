// What the share flows and the Reconciler ask of the ledger of shares and writes that failed while the
// storage folder was out of reach, and of the files that this computer still owes the relay.
import type { NestedSound, Props } from '@vantoro/core'
import type { Problem } from './problems.ts'

export type ShareKind = 'sound' | 'blob' | 'loop' | 'preset' | 'groove' | 'sample'

/** What a file is shared for. */
export interface ShareAbout {
  kind: ShareKind
  liveId: string
  /** The path of a plug-in inside a rack. */
  slot?: string
  /** Live's signature of the value; of a sample, its path. Without it, the one that Live has now counts. */
  sig?: string
}

/** Of a plug-in inside a rack: a signature of the rack's layout, and the path in it. */
export type SoundPlace = Pick<NestedSound, 'sig' | 'path'>

export interface FailedShare extends ShareAbout {
  docId: string
  /** The SHA-256 that the session named for the key at the failure. */
  base: string | null
  /** Of a preset: the digest last shared from here. */
  was?: string
  /** Of a plug-in whose rack was rearranged: where the session still has its sound, and where it is now. */
  moved?: { from: SoundPlace; to: SoundPlace }
}

export interface FolderEntry extends FailedShare {
  /** The session's values at the first failure: the base of a later merge. */
  basis?: Props
  /** When the share failed, or the owed file was announced. */
  at?: number
  /** The Live run, the open Set's file and the session mark it carried at the failure. */
  instance?: string
  set?: string
  mark?: string
  goneAt?: number
  /**
   * Of a plug-in in a rack that was rearranged since, as "<layout>:<path>": where the session may have its
   * sound.
   */
  places?: string[]
  /** How the folder was out, completing "… while …". */
  words: string
  /** A collaborator has written a watched key since. */
  theirs?: true
  by?: string
  /** Refused while the folder was slow: waits for the folder's next answer. */
  held?: true
  /** Cut off by the end of Live: nothing of it is left to do if the same run is back. */
  cut?: true
  owed?: true
  reopened?: 'mine' | 'lost'
  /** When Live's signature was first found unreadable. */
  movedAt?: number
}

/** A collaborator's change that Live couldn't take without the folder. */
export interface FolderApply {
  docId: string
  /** The planned command's kind. */
  kind: string
  slot?: string
  preset?: true
}

export interface FolderLedgerPort {
  out(): boolean
  /** True when the ledger's own merge takes this share: the caller starts none. */
  mergesInstead(docId: string, kind: ShareKind, slot?: string): boolean
  /** Remembers the share when the folder is the cause; otherwise raises the problem. */
  shareFailed(share: FailedShare, error: unknown, problem: Problem | null): void
  /** Live went before what it holds there was shared. It may come back with it, if the Set was saved. */
  shareCut(share: FailedShare): void
  reshareEnded(share: Pick<FailedShare, 'kind' | 'docId' | 'slot'>): void
  uploadFailed(error: unknown, problem: Problem): void
  /** Resolves once the owed file is recorded on disk. */
  owe(sha256: string, path: string, about: ShareAbout): Promise<void>
  /** Runs it once the relay has the owed file, or nobody needs that any more. */
  whenSettled(sha256: string, run: () => void): void
  paid(sha256: string): void
  /** The upload ended without success. */
  failed(sha256: string, error?: unknown): void
  lacks(sha256: string): boolean
  holdFetch(sha256: string, docId: string): boolean
  /** True while a change of the person's that waits for the folder must not be overwritten. */
  keeps(docId: string, kind: ShareKind, slot: string | undefined, building: boolean): boolean
  /** True while Live holds a change of the person's there that couldn't be shared. */
  isUnshared(docId: string, kind: ShareKind, slot?: string): boolean
  /** The session's values when the unshared change was made, under the keys that the slot has now. */
  basisOf(docId: string, kind: ShareKind, slot?: string): Props | undefined
  /** Where in its rack the plug-in of an unshared sound is, by a place that it had. */
  placeOf(docId: string, former: SoundPlace): string | undefined
  /** A rack was rearranged in Live: where each of its plug-ins was, and is now under the layout `sig`. */
  rackRearranged(docId: string, sig: string, places: ReadonlyMap<string, string>): void
  applyFailed(apply: FolderApply, paths: readonly string[]): 'no' | 'out' | 'candidate'
  decide(apply: FolderApply, problems: readonly Problem[]): void
}
