// What the content managers know of a file slot, in one form for all kinds, and the questions that are
// answered from it. Nothing here asks Live.
import { isFileRef } from '@vantoro/core'
import type { Json, Props } from '@vantoro/core'
import { NO_BLOB, NO_LOOP, fileHash, loopEdits, sessionHasBlob } from '../../context/index.ts'
import type { AppliedContents, PresetRecords } from '../../context/index.ts'
import { liveMaxRacksReady } from '../../live/index.ts'
import type { AgreedEntry } from './agreed-ledger.ts'
import { soundKeyAt } from '../folder/index.ts'
import { NOT_KNOWN } from '../merge-base.ts'
import { managerSlot, slotValues } from './file-slots.ts'
import type { FileSlot } from './file-slots.ts'
import type { ReturnContext, ReturnModules } from './options.ts'

interface Applied {
  /** The file last loaded into the slot or read from it; null when that emptied it. */
  sha?: string | null | undefined
  /** Live's word at that moment, and the last one taken into account. */
  word?: string | undefined
  known?: string | undefined
  /** Of a preset: what an entry says of it besides. */
  more?: Pick<AgreedEntry, 'key' | 'lacks'>
}

function appliedIn(manager: AppliedContents, slot: string, empty: string): Applied {
  const sha = manager.appliedOf(slot)
  return {
    sha: sha === empty ? null : sha,
    word: manager.appliedWordOf(slot),
    known: manager.knownOf(slot),
  }
}

/** `lacks`: as in the entry that names the preset. */
export function noteLoadedPreset(
  { bridge }: Pick<ReturnContext, 'bridge'>,
  records: PresetRecords,
  docId: string,
  sha: string | undefined,
  lacks: string | undefined,
): void {
  const isPart = sha !== undefined && lacks !== undefined
  // The script may have been updated since, and load all of it now.
  const isDue = isPart && liveMaxRacksReady(bridge.welcome)
  records.noteLoaded(docId, isDue ? null : (sha ?? null))
  if (isPart) records.notePartial(docId, sha, lacks.split('\n'))
}

export class SlotRecords {
  private readonly modules: ReturnModules

  constructor(modules: ReturnModules) {
    this.modules = modules
  }

  applied(file: FileSlot, docId: string): Applied {
    const { blobs, loops, plugins, presets } = this.modules
    switch (file.kind) {
      case 'blob':
        return appliedIn(blobs, docId, NO_BLOB)
      case 'loop':
        return appliedIn(loops, docId, NO_LOOP)
      case 'sound':
        return appliedIn(plugins, managerSlot(docId, file), '')
      case 'preset': {
        const { records } = presets
        const [sha, known] = [records.loadedOf(docId), records.knownOf(docId)]
        const partial = records.partialOf(docId)
        return {
          sha: sha === '' ? null : sha,
          word: records.confirmedDigestOf(docId),
          known: known?.digest,
          more: {
            ...(known?.key !== undefined && { key: known.key }),
            ...(partial && partial.sha === sha && { lacks: partial.left.join('\n') }),
          },
        }
      }
      case 'sample':
        return {}
    }
  }

  /** Under this word Live holds exactly the session's values. */
  agrees(file: FileSlot, docId: string, props: Props, word: string): boolean {
    if (!file.inner && this.selfSays(file, docId, props, word)) return true
    const { sha, word: appliedWord } = this.applied(file, docId)
    if (appliedWord !== word) return false
    const session = fileHash(props[file.keys[0]])
    if (file.kind === 'loop') return (sha ?? null) === session
    const hasValue =
      file.kind === 'blob' ? sessionHasBlob(props) : file.kind === 'preset' || session !== null
    return hasValue && sha === session
  }

  /** The document's values by themselves vouch for the word. */
  selfSays(file: FileSlot, docId: string, props: Props, word: string): boolean {
    if (file.kind === 'sample') return this.isSample(docId, word, props.file)
    return (file.kind === 'blob' || file.kind === 'sound') && props[file.keys.at(-1)!] === word
  }

  /** The time of a sample that Live plays. Until this run has read the file, it is as it `was`. */
  writtenAt(
    path: string,
    file: Json | undefined,
    was?: AgreedEntry,
  ): Pick<AgreedEntry, 'writtenAt'> {
    const read = isFileRef(file) ? this.modules.samples.writtenAt(path, file) : undefined
    const writtenAt = read ?? was?.writtenAt
    return writtenAt === undefined ? {} : { writtenAt }
  }

  /** The file that was applied under this word, although the session has moved on. */
  heldFile(file: FileSlot, docId: string, word: string): AgreedEntry | undefined {
    return this.applied(file, docId).word === word ? this.appliedFile(file, docId, word) : undefined
  }

  /** The session's file, if Live held it before it said this word: a later change was made to that file. */
  heldBefore(
    file: FileSlot,
    docId: string,
    session: Props,
    word?: string,
  ): AgreedEntry | undefined {
    const { sha, word: before = NOT_KNOWN, more } = this.applied(file, docId)
    if (!sha || sha !== fileHash(session[file.keys[0]]) || before === word) return undefined
    return { props: slotValues(file, session), word: before, ...more }
  }

  /** The person made the device in this run, and the session has its contents. */
  isSharedNew(docId: string): boolean {
    const { records } = this.modules.presets
    return typeof records.loadedOf(docId) === 'string' && records.loadedAtOf(docId) === undefined
  }

  /** The person did something to contents of which Live has said no word. */
  hasUntold(docId: string, kind: 'preset' | 'sound'): boolean {
    return kind === 'preset' ? this.isSharedNew(docId) : this.modules.plugins.knobs.hadWindow(docId)
  }

  /** The file that was last applied, as an entry under this word. */
  appliedFile(file: FileSlot, docId: string, word: string): AgreedEntry | undefined {
    const { sha, more } = this.applied(file, docId)
    if (sha === undefined) return undefined
    const props = {
      [file.keys[0]]: sha === null ? null : { sha256: sha },
      ...(file.kind === 'blob' && { blobSig: word }),
    }
    return { props, word, ...more }
  }

  /** Under this word Live holds the given value. */
  holds(file: FileSlot, docId: string, value: Json, word: string): boolean {
    if (file.kind === 'sample') return this.isSample(docId, word, value)
    const { sha, known } = this.applied(file, docId)
    if (known !== word || sha !== fileHash(value) || this.inDoubt(file, docId, word)) return false
    return file.kind !== 'sound' || sha !== null
  }

  /** The word stands for a file that came from the session, not for the person's work. */
  notMine(file: FileSlot, docId: string, word: string, props: Props, was?: AgreedEntry): boolean {
    const { sha, known } = this.applied(file, docId)
    if (this.inDoubt(file, docId, word)) return false
    if (this.isMoved(file, docId)) return false
    // What the person changes in contents that only a newer Live can load is known, and stays on this computer.
    const staysHere = file.kind === 'preset' && this.modules.presets.records.newerOf(docId)
    if (staysHere && was && ![was.word, was.notMine].includes(word)) return false
    if (file.kind !== 'loop') return known === word
    if (known !== undefined && known !== word) return false
    if (this.modules.loops.theirsOf(docId) === word) return true
    const isOnItsWay = isFileRef(props.loop) && props.loop.sha256 !== sha
    return isOnItsWay && loopEdits(word) === loopEdits(was?.word ?? '0')
  }

  private inDoubt(file: FileSlot, docId: string, word: string): boolean {
    const { kind, inner } = file
    // What couldn't be shared may have become the person's version of a conflict, and been loaded again as that.
    if (this.applied(file, docId).word === word) return false
    return this.modules.inDoubt({ kind, docId, ...(inner && { slot: inner.path }) }, word)
  }

  /** The session still has the rack as it was before its plug-ins moved: what it has there is another's. */
  isMoved({ inner }: FileSlot, docId: string): boolean {
    return inner !== undefined && this.modules.plugins.inner.innerRemade(docId)
  }

  /** What the session has of a plug-in's sound under the place from which it was moved. */
  beforeMove({ inner, keys }: FileSlot, docId: string, session: Props): AgreedEntry | undefined {
    const place = inner && this.modules.placeInSession(docId, inner.path)
    if (!place) return undefined
    const props = Object.fromEntries(
      keys.map((key) => [key, session[soundKeyAt(place, key)] ?? null]),
    )
    return { props, word: NOT_KNOWN }
  }

  private isSample(docId: string, path: string, value: Json | undefined): boolean {
    const { samples } = this.modules
    return (
      isFileRef(value) &&
      (samples.lastContent(path) === value.sha256 || samples.ownSample(docId, path, value))
    )
  }
}
