// The author's half: offers a patch's own files once somebody lacks them, and shares them once the
// person agrees.
import { readdirSync } from 'node:fs'
import { messageOf, nodePath } from '@vantoro/core'
import { fileExists } from '../../live/index.ts'
import { LACKING } from '../../render/index.ts'
import type { ContentLibrary, ContentResult } from '../../render/index.ts'
import { totalSize } from '../../storage/index.ts'
import { otherPeers, wordOf } from '../checks/index.ts'
import type { LibraryShare, OwnCheck } from '../checks/index.ts'
import { shareAskMessage, shareFailedMessage, sharedMessage } from '../messages/index.ts'
import { withinWin } from '../sandbox/index.ts'
import { EarlierShares } from './earlier-shares.ts'
import type { Earlier } from './earlier-shares.ts'
import { RETRY_MS } from './options.ts'
import type { ShareScope } from './options.ts'
import { NotShared, PatchChanged, ShareMaker } from './share-maker.ts'
import { shareOf } from './share-store.ts'
import { installedHere, shareable } from './shareable.ts'
import { UnprovenFolders } from './unproven-folders.ts'

/** The person's own libraries that a device's state reads. */
interface Personal {
  /**
   * The check that the libraries were taken from; `ShareMaker` works from the same one.
   */
  own: OwnCheck
  libraries: ContentLibrary[]
  /** Of these, the ones that were shared in an earlier session. */
  earlier: Earlier
  /** The device and the libraries' fingerprints: other changes of the patch don't ask again. */
  key: string
}

/**
 * Counts entries, earlier shares included: libraries of 3 and 2 entries make 5 files, even if a
 * file is in both.
 */
function amountOf({ libraries }: Personal): { files: number; bytes: number } {
  const files = libraries.flatMap(({ entries }) => entries)
  return { files: files.length, bytes: totalSize(files) }
}

/**
 * Looks only at the names directly in the folder, in any case, not at subfolders.
 */
function holdsVendorMark(folder: string): boolean {
  try {
    return readdirSync(folder).some((name) => /\.nicnt$/i.test(name))
  } catch {
    // A folder that can't be read counts as unmarked.
    return false
  }
}

/**
 * Each pass calls `offer`, which shares at once, asks the person or does nothing; `share` also
 * runs when called from outside. Questions and waiting times are kept by `Personal.key`, so a
 * patch with other libraries starts afresh, while running shares and failures are kept by device.
 */
export class OwnShares {
  readonly unproven: UnprovenFolders

  private readonly earlier: EarlierShares
  private readonly scope: ShareScope
  private readonly drives: () => readonly string[]
  /**
   * Kept per check result, since finding the libraries reads folders and `personalOf` runs often.
   * A new result is worked out anew, and an old one can be collected.
   */
  private readonly shareables = new WeakMap<ContentResult, ContentLibrary[]>()
  /**
   * Keys already asked about. A key leaves after a successful share, or when the patch turns out
   * to have changed, so that the question can come again.
   */
  private readonly asked = new Set<string>()
  /** By key: the time before which it isn't offered again, or shared unasked. */
  private readonly notBefore = new Map<string, number>()
  /**
   * Devices whose share is running: `offer` passes over them, `share` refuses them and `libShare`
   * reports them as being shared.
   */
  private readonly busy = new Set<string>()
  /** By device: why its last share failed. */
  private readonly notShared = new Map<string, string>()

  constructor(scope: ShareScope, drives: () => readonly string[]) {
    this.scope = scope
    this.drives = drives
    this.unproven = new UnprovenFolders(scope)
    this.earlier = new EarlierShares(scope)
  }

  offer(id: string): void {
    const { ctx, drive, hooks, notices, alwaysFolders } = this.scope
    if (this.busy.has(id) || drive.unavailable()) return
    // Peers who view don't count, nor does one without a word on this device. If nobody is left,
    // the person's libraries aren't even looked up.
    const lacking = otherPeers(ctx.client)
      .filter((peer) => peer.role !== 'viewer' && LACKING.has(wordOf(peer, id)?.[1] ?? ''))
      .map(({ name }) => name)
    const personal = lacking.length > 0 ? this.personalOf(id) : undefined
    // A key without an entry may go ahead at once; one set to Infinity is never offered again.
    // `share` itself doesn't look at this, so the person can still start it.
    if (!personal || ctx.clock.monotonic() < (this.notBefore.get(personal.key) ?? -Infinity)) return

    const folders = personal.libraries.map(({ root }) => root)
    // Every library must lie in a folder that is shared without a question: if one of two doesn't,
    // the person is asked about both. The list is never empty here, as `personalOf` gives
    // undefined instead.
    if (folders.every((root) => alwaysFolders().some((folder) => withinWin(root, folder))))
      return void this.share(id, false)
    if (this.asked.has(personal.key)) return
    // Noted before asking, or the next pass would ask again while the person is still deciding.
    this.asked.add(personal.key)
    const amount = amountOf(personal)
    ctx.log.info("asked whether to share a patch's own files", { device: id, ...amount })
    const about = { ...notices.patchOf(id), ...amount, folders }
    const text = shareAskMessage({ ...about, lacking })
    if (hooks.ask) hooks.ask({ deviceId: id, where: nodePath(ctx.client.doc, id), ...about, text })
    else ctx.problem({ nodeId: id, code: 'plugin_share', message: text })
  }

  /** `named`: the folders that the person was asked about; without a question, all may be shared. */
  async share(id: string, always: boolean, named?: readonly string[]): Promise<string> {
    // The refusals below return before the device is marked busy, so they have nothing to undo.
    const { ctx, files, drive, hooks, notices, loop, content } = this.scope
    const { doc, role } = ctx.client
    if (!doc.has(id)) return "That plug-in isn't in the session any more."
    if (this.busy.has(id)) return 'Its files are being shared already.'
    if (role === 'viewer') return "You view this session: you can't share files with it."
    if (!files) return 'This session shares no files.'
    const patch = notices.patchOf(id)
    const noLetters = drive.unavailable()
    if (noLetters) {
      const why = `${noLetters}, and Vantoro puts a patch's own files where the patch looks for them with a drive letter, so this is Windows-only for now`
      return shareFailedMessage({ ...patch, why })
    }
    // Looked up anew, since the patch may have changed while the question was open.
    const personal = this.personalOf(id)
    if (!personal)
      return `${nodePath(doc, id)}: nothing of the patch is yours to share (Vantoro hasn't checked it, or it uses no files of your own folders).`

    const { own, libraries, earlier, key } = personal
    // The question must have named each root that is read now. If it named A and B, a patch that
    // now reads only A is shared, but one that reads A and C is refused, and the pass scheduled
    // here can ask about the new set.
    if (named && !libraries.every(({ root }) => named.includes(root))) {
      this.asked.delete(key)
      loop.schedule()
      const why = 'the patch has changed since Vantoro asked, and uses files of other folders now'
      return shareFailedMessage({ ...patch, why })
    }
    const { unproven } = this
    // There is no `await` between the check of `busy` and this line, so two calls can't both get
    // through.
    this.busy.add(id)
    hooks.changed?.()
    try {
      // Earlier shares are only named again, while new libraries go through `make`. At least one
      // of the two runs, so `letter` gets set; if both do, the one from `make` is told.
      const newer = libraries.filter((library) => !earlier.has(library))
      const maker = new ShareMaker(this.scope, { id, own, libraries: newer, files, unproven })
      let letter = ''
      if (earlier.size > 0) letter = await maker.nameAgain(new Set([...earlier.values()].flat()))
      if (newer.length > 0) letter = await maker.make()
      // A sound that the person picks later may read their own folder again.
      this.asked.delete(key)
      this.notShared.delete(id)
      // The folders that the question named, not the bases, which may be far wider.
      if (always) for (const { root } of newer) hooks.always?.(root)
      const text = sharedMessage({ ...patch, ...amountOf(personal), drive: letter })
      notices.tell(id, `shared|${key}`, text, 'plugin_share_info')
      return text
    } catch (error) {
      this.noteFailure(id, key, error)
      // A sample may have been recorded anew since the check: after another one the patch is offered again.
      // While one is missing, that would take the plug-in out of the person's Live.
      if (await this.haveAllFiles(libraries)) content.checkAgain([id])
      const text = shareFailedMessage({ ...patch, why: messageOf(error) })
      // When the loop isn't running, only the caller gets the sentence.
      if (loop.started) notices.tell(id, `failed|${key}`, text, 'plugin_share')
      return text
    } finally {
      // Waited for while the device is still busy, so that no new share of it starts before the
      // release is done.
      await unproven.release(id)
      this.busy.delete(id)
      hooks.changed?.()
      // Passes left the device out while it was busy, so it needs another one.
      loop.schedule()
    }
  }

  libShare(deviceId: string, library: string): LibraryShare | undefined {
    // Answers only for libraries that are the person's to share. `notShared` without a `why` means
    // that no share has failed since the last success, perhaps because none was tried.
    if (!this.personalOf(deviceId)?.libraries.some(({ name }) => name === library)) return undefined
    if (this.busy.has(deviceId)) return { deviceId, state: 'sharing' }
    const why = this.notShared.get(deviceId)
    return { deviceId, state: 'notShared', ...(why && { why }) }
  }

  private async haveAllFiles(libraries: readonly ContentLibrary[]): Promise<boolean> {
    const paths = libraries.flatMap(({ entries }) => entries.map(({ path }) => path))
    // The check names paths as the plug-in sees them, so they are translated before looking on
    // this system. A single missing file makes the answer false.
    const found = await Promise.all(paths.map((path) => fileExists(this.scope.realPath(path))))
    return found.every(Boolean)
  }

  private noteFailure(id: string, key: string, error: unknown): void {
    const { clock, log } = this.scope.ctx
    const why = messageOf(error)
    log.info("a patch's own files weren't shared", { device: id, why })
    this.notShared.set(id, why)
    // A changed patch may be asked about again without a wait. `NotShared` bars this key for good,
    // and any other error for 60 seconds. In both of these cases `asked` keeps the key, so after
    // the wait only a patch within `alwaysFolders` is tried again by itself.
    if (error instanceof PatchChanged) this.asked.delete(key)
    else
      this.notBefore.set(key, error instanceof NotShared ? Infinity : clock.monotonic() + RETRY_MS)
  }

  private personalOf(id: string): Personal | undefined {
    const own = this.scope.content.ownCheck(id)
    if (!own) return undefined
    const newer = this.shareables.get(own.content) ?? this.shareableIn(own.content)
    this.shareables.set(own.content, newer)
    // Not kept along with `newer`, because it also depends on the device's current share, which
    // can change while the check result stays the same.
    const earlier = this.earlier.unnamed(own.content, shareOf(this.scope.ctx.client.doc.get(id)))
    const libraries = [...newer, ...earlier.keys()]
    if (libraries.length === 0) return undefined
    // Sorted, so that the order of the libraries doesn't change the key: prints b and a on device
    // d give `d|a,b` either way.
    const prints = libraries.map(({ fp }) => fp).sort()
    return { own, libraries, earlier, key: `${id}|${prints.join()}` }
  }

  private shareableIn(content: ContentResult): ContentLibrary[] {
    const { ctx, store, limits, realPath } = this.scope
    const { env, dataDir } = ctx.computer
    return shareable(content, {
      installed: installedHere(env),
      // A check may name the store by its letter.
      own: [store, dataDir, ...this.drives().map((letter) => `${letter}:\\`)],
      limits,
      // `realPath` turns the folder named by the check into one that can be read here.
      marked: (folder) => holdsVendorMark(realPath(folder)),
    })
  }
}
