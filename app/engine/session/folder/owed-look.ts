// Delivers the files that this computer named in the document and never uploaded: from a copy where
// there is one, and else through a pass, which reads them from Live again. A file of which Live hasn't
// even the object any more is withdrawn.
import { clearedProps, fileCompanions, isFileRef, listOf, messageOf } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import { heldPreset } from '../../context/index.ts'
import { owedKind } from '../../return/index.ts'
import type { OwedEntry } from '../../return/index.ts'
import type { FileSync } from '../../storage/index.ts'
import { isInLive, namesFile } from './scope.ts'
import type { FolderScope } from './scope.ts'
import type { Withdrawals } from './withdrawals.ts'

interface Naming {
  key: string
  ref: FileRef
  entry: OwedEntry
}

interface Copy {
  ref: FileRef
  path: string
  namings: Naming[]
}

export class OwedLook {
  private readonly scope: FolderScope
  private readonly withdrawals: Withdrawals
  private readonly pass: () => void
  private looking = false
  private again = false

  constructor(scope: FolderScope, withdrawals: Withdrawals, pass: () => void) {
    this.scope = scope
    this.withdrawals = withdrawals
    this.pass = pass
  }

  check(): void {
    const { ctx, ledger, started } = this.scope
    if (ledger.owed.owing().every((sha256) => ledger.owed.uploading(sha256))) return
    this.again = this.looking
    if (this.looking) return
    this.looking = true
    void this.look()
      .catch((error: unknown) => {
        const fields = { error: messageOf(error) }
        ctx.log.warn("the files this computer owes the session couldn't be looked at", fields)
      })
      .finally(() => {
        this.looking = false
        if (this.again && started()) this.check()
      })
  }

  /** Takes everything in hand before its first wait, so that the Reconciler fetches none of these files. */
  private async look(): Promise<void> {
    const { ctx, ledger, files, started } = this.scope
    const { owed } = ledger
    if (!files || ctx.client.role === 'viewer' || !ctx.status.ready || ledger.out()) return
    const idle = new Set(
      owed.owing().filter((sha) => !owed.uploading(sha) && !ledger.withdrawing(sha)),
    )
    const namings = this.namingsOf(idle)
    const named = new Set(namings.map(({ ref }) => ref.sha256))
    const { copies, uncopied } = this.takeInHand(namings, files)
    const taken = new Set([...copies.keys(), ...uncopied.map(({ ref }) => ref.sha256)])
    // Also one that a device still names, and Live has replaced since.
    const others = this.otherFilesOf(idle.difference(taken))
    owed.settleOwed(idle.difference(named).difference(others))
    for (const [sha256, ref] of others) {
      const path = this.copyOf(ref, files)
      if (path !== null) copies.set(sha256, { ref, path, namings: [] })
    }
    const due = uncopied.map(({ ref }) => ref.sha256)
    const asked = new Set([...due, ...copies.keys()])
    if (asked.size === 0) return

    let lacking: Set<string>
    try {
      lacking = new Set(await files.missing([...asked]))
    } catch (error) {
      ledger.owedUnanswered()
      for (const sha256 of asked) ledger.ungive(sha256)
      const fields = { error: messageOf(error) }
      return ctx.log.warn(
        "couldn't ask the session's server for the files this computer owes it",
        fields,
      )
    }
    if (!started()) return
    // An entry that still waits from an earlier look wasn't asked about, so the relay hasn't got its file.
    const unasked = idle
      .difference(asked)
      .values()
      .filter((sha256) => ledger.lacks(sha256))
    ledger.owedAnswered(new Set([...lacking, ...unasked]))
    for (const sha256 of asked.difference(lacking)) {
      owed.settleOwed([sha256])
      ledger.ungive(sha256)
    }
    for (const [sha256, copy] of copies) if (lacking.has(sha256)) void this.upload(copy, files)
    for (const naming of uncopied) {
      if (lacking.has(naming.ref.sha256) && this.stillHolds(naming.entry)) this.withoutCopy(naming)
    }
    const fromFolder = lacking.intersection(copies).size
    const fromLive = due.filter((sha256) => lacking.has(sha256)).length
    if (copies.size + fromLive === 0) return
    const message = 'files this computer announced and never uploaded, which nobody has'
    ctx.log.info(message, { fromFolder, fromLive })
    if (fromLive > 0) this.pass()
  }

  /** The files that have a copy, by SHA-256, and the keys whose file has none. */
  private takeInHand(namings: Naming[], files: FileSync) {
    const { ctx, ledger, workers } = this.scope
    const copies = new Map<string, Copy>()
    const uncopied: Naming[] = []
    for (const naming of namings) {
      const { ref, entry } = naming
      const path = this.givesWhole(entry, files) ? null : this.copyOf(ref, files)
      // Live needn't hold what has a copy: after a rack was rearranged, the session still has its sounds
      // under their former places.
      if ((path === null && !this.stillHolds(entry)) || ledger.inHand(entry)) continue
      if (entry.kind === 'sound' && workers.capture.soundRetrying(entry.liveId, entry.slot))
        continue
      if (path === null && entry.kind === 'sample') continue
      if (path === null && isInLive(ctx, entry.docId)) ledger.noteOwed(entry)
      else ledger.give(entry)
      if (path === null) uncopied.push(naming)
      else {
        const others = copies.get(ref.sha256)?.namings ?? []
        copies.set(ref.sha256, { ref, path, namings: [...others, naming] })
      }
    }
    return { copies, uncopied }
  }

  private async upload({ ref, path, namings }: Copy, files: FileSync): Promise<void> {
    const { ctx, ledger, started } = this.scope
    const { sha256, name } = ref
    const self = new Set([sha256])
    const isNamed = namings.some(({ entry }) => namesFile(ctx, entry))
    if (!isNamed && this.otherFilesOf(self).size === 0) {
      ledger.ungive(sha256)
      if (this.namingsOf(self).length === 0) ledger.owed.settleOwed(self)
      return
    }
    ledger.owed.uploadStarted(sha256)
    let failure: unknown
    const uploaded = await files.provide(ref, path).catch((error: unknown) => {
      failure = error
      const message = "a file this computer owes the session couldn't be uploaded from its folder"
      ctx.log.warn(message, { name, error: messageOf(error) })
    })
    if (uploaded) {
      ledger.paid(sha256)
      return ctx.log.info('uploaded a file this computer owed the session, from its folder', {
        name,
      })
    }
    ledger.failed(sha256, failure)
    const copyIsGone = uploaded === false && started() && ctx.status.ready && !ledger.out()
    // Before the giving ends, or the Reconciler would start to fetch the file.
    const held = copyIsGone ? namings.filter(({ entry }) => this.stillHolds(entry)) : []
    const noted = held.filter((naming) => this.withoutCopy(naming))
    ledger.ungive(sha256)
    if (noted.length > 0) this.pass()
  }

  /** The relay lacks the file too. True when a pass is to read it from Live. */
  private withoutCopy({ key, entry }: Naming): boolean {
    const { ctx, ledger } = this.scope
    // A sample lies where its person keeps it, and may come back there.
    if (entry.kind === 'sample') return false
    const record = ledger.owed.recordOn(entry)
    if (isInLive(ctx, entry.docId)) return ledger.noteOwed(entry)
    // This computer didn't make it, and whoever did may still bring it.
    if (!ledger.owed.owedOf(entry.base)) {
      ledger.ungive(entry.base)
      return false
    }
    const prev = record?.prev ?? clearedProps([key, ...fileCompanions(key)])
    this.withdrawals.start({ ...entry, owed: true, words: '' }, prev, record?.also)
    return false
  }

  /** A Live that was started again may lack the object, and can't be given it without the file. */
  private stillHolds(entry: OwedEntry): boolean {
    const { ctx, workers } = this.scope
    return isInLive(ctx, entry.docId)
      ? workers.capture.folderValueOf(entry) === entry.base
      : namesFile(ctx, entry)
  }

  /** Live alone knows where a sample lies that a preset names, and is to give both. */
  private givesWhole({ kind, docId }: OwedEntry, files: FileSync): boolean {
    const { ctx, ledger, workers } = this.scope
    const node = kind === 'preset' && isInLive(ctx, docId) && ctx.client.doc.get(docId)
    if (!node || heldPreset(workers.presets.records, node).behind) return false
    const owing = new Set(ledger.owed.owing())
    return listOf(node.props.presetFiles)
      .filter(isFileRef)
      .some((ref) => owing.has(ref.sha256) && this.copyOf(ref, files) === null)
  }

  private copyOf(ref: FileRef, files: FileSync): string | null {
    return files.localPath(ref) ?? this.scope.ledger.owed.owedCopy(ref.sha256)
  }

  /**
   * Those inside racks, those that the session has where Live plays the person's version of a conflict, and those
   * that a version names: a collaborator may restore it when this computer is off.
   */
  private otherFilesOf(sha256s: ReadonlySet<string>): Map<string, FileRef> {
    const { ctx, workers } = this.scope
    const inRacks = ctx.client.doc
      .all()
      .flatMap(({ props }) => listOf(props.presetFiles).filter(isFileRef))
    const previews = ctx.client.holds().flatMap((id) => ctx.client.heldOps(id) ?? [])
    const underPreviews = previews.flatMap(({ id }) =>
      Object.values(ctx.client.confirmedDoc.get(id)?.props ?? {}).filter(isFileRef),
    )
    const files = [...workers.conflicts.files(), ...inRacks, ...underPreviews]
    const owed = files.filter((ref) => sha256s.has(ref.sha256) && !('data' in ref))
    return new Map(owed.map(({ sha256, name, size }) => [sha256, { sha256, name, size }]))
  }

  private namingsOf(sha256s: ReadonlySet<string>): Naming[] {
    const { ctx, workers } = this.scope
    const namings: Naming[] = []
    for (const { id: docId, type, props } of ctx.client.doc.all()) {
      if (type !== 'device' && type !== 'groove' && type !== 'clip') continue
      for (const [key, value] of Object.entries(props)) {
        if (!isFileRef(value) || !sha256s.has(value.sha256)) continue
        const owed = owedKind(type, key)
        if (!owed || (owed.kind === 'blob' && 'data' in value)) continue
        const { sha256, name, size } = value
        const liveId = ctx.ids.toLive(docId)
        const sig = workers.capture.folderWord(owed, ctx.shadow.get(liveId))
        const entry = { ...owed, docId, liveId, base: sha256, ...(sig !== undefined && { sig }) }
        namings.push({ key, ref: { sha256, name, size }, entry })
      }
    }
    return namings
  }
}
