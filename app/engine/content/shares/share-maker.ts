// Makes one share: copies the files into the store, points the state at them, proves it, publishes all
// of it and only then changes the document.
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { MAX_SHARE_LIBS, compareText } from '@vantoro/core'
import type { DocNode, FileRef } from '@vantoro/core'
import { announce } from '../../capture/index.ts'
import { fileHash, soundStanding, textProp } from '../../context/index.ts'
import type { ShareAbout } from '../../context/index.ts'
import { readWhenFree, replaceFile, writeJsonAtomic } from '../../live/index.ts'
import { lastPartOf } from '../../render/index.ts'
import type { ContentLibrary, ContentResult, LibraryEntry } from '../../render/index.ts'
import { totalSize } from '../../storage/index.ts'
import type { OwnCheck } from '../checks/index.ts'
import {
  belowBase,
  chooseBase,
  letterIn,
  proveRelocation,
  relocate,
  searchableState,
  shareToken,
} from '../relocation/index.ts'
import type { Move, MovedFolder, SearchableState } from '../relocation/index.ts'
import { joinPath, withinWin } from '../sandbox/index.ts'
import { stateSig, uidOf } from '../states/index.ts'
import type { ShareFiles, ShareScope } from './options.ts'
import { noLetterText } from './share-drive.ts'
import {
  LIST_KIND,
  copyInto,
  faceKey,
  listFile,
  parseShareList,
  sameSize,
  segmentsOf,
  shareOf,
  sharesFolder,
  sharesIn,
  storePath,
  topOf,
} from './share-store.ts'
import type { ContentShare, ListedFile, SharedFolder } from './share-store.ts'
import type { UnprovenFolders } from './unproven-folders.ts'

/** This patch can't be shared; the message says why. Any other error may pass. */
export class NotShared extends Error {}

export class PatchChanged extends NotShared {
  constructor() {
    super('the patch changed while its files were being shared: it is offered again')
  }
}

export interface ShareJob {
  id: string
  own: OwnCheck
  libraries: readonly ContentLibrary[]
  files: ShareFiles
  unproven: UnprovenFolders
}

/** Live tells a moment later of a sound that was picked just now. */
const TOLD_MS = 2000

type Group = Move & { files: LibraryEntry[] }

const folderName = (base: string): string => lastPartOf(base).slice(0, 200) || 'files'

export class ShareMaker {
  private readonly scope: ShareScope
  private readonly job: ShareJob

  constructor(scope: ShareScope, job: ShareJob) {
    this.scope = scope
    this.job = job
  }

  /** Answers the share's drive letter. */
  async make(): Promise<string> {
    const { ctx, samples, plugins, content, index } = this.scope
    const { id, own, files, unproven } = this.job
    const oldFile = samples.cachedPath(own.state) ?? (await files.fetch(own.state))
    const state = await searchableState(await readWhenFree(oldFile, ctx))
    const groups = await this.groupByBase(state)
    const letter = await this.letter()
    index.noteLetter(letter)
    const relocated = await relocate(state, groups, letter)
    if ('why' in relocated) throw new NotShared(relocated.why)

    const moved = groups.map((group) => ({ ...group, face: relocated.faces.get(group.base)! }))
    await unproven.claim(
      id,
      moved.map(({ face, base }) => ({ dir: face, name: folderName(base) })),
    )
    for (const folder of moved) await this.copy(folder)
    const newFile = join(
      sharesFolder(this.scope.dir),
      `${groups[0]!.token.slice(0, 14)}-${own.sha.slice(0, 12)}.bin`,
    )
    await replaceFile(newFile, relocated.data, undefined, { clock: ctx.clock })
    const proven = await this.prove(oldFile, newFile, moved, letter)

    this.unchangedDevice()
    const libs: SharedFolder[] = []
    for (const folder of moved) libs.push(await this.publishFolder(folder))
    const about = { kind: 'sound', liveId: ctx.ids.toLive(id) } as const
    const pluginState = await this.publish(newFile, about)

    // Hashing may have taken minutes. Nothing is awaited from this look until the operation is made.
    const device = this.unchangedDevice()
    const pluginId = textProp(device, 'pluginId')
    const props = {
      pshare: this.shareProp(device, letter, libs),
      pluginState,
      ...(pluginId && { pluginId }),
      pluginSig: stateSig(uidOf(device.props.pluginSig, pluginId), relocated.data),
    }
    plugins.noteAuthored(id, pluginState.sha256)
    content.adopt(id, pluginState.sha256, proven)
    ctx.submit({ op: 'set', id, props }, 'sync', [], true)
    if (fileHash(ctx.client.doc.get(id)?.props.pluginState) !== pluginState.sha256)
      throw new Error("the session didn't take the change")
    this.loadOnceTold(pluginState.sha256)
    await index.noteHeld(libs)
    ctx.log.info("shared a patch's own files: the state points at Kestrin's drive", {
      device: id,
      letter,
      faces: libs.map(({ dir }) => dir),
      files: moved.flatMap((folder) => folder.files).length,
      count: Object.fromEntries(relocated.count),
    })
    return letter
  }

  /** Names folders that were shared in an earlier session: the state reads them from the store already. */
  async nameAgain(dirs: ReadonlySet<string>): Promise<string> {
    const { ctx, samples, drive, index, limits, dir: folder } = this.scope
    const { id, own, files } = this.job
    const stateFile = samples.cachedPath(own.state) ?? (await files.fetch(own.state))
    const state = await searchableState(await readWhenFree(stateFile, ctx))
    const letter = await letterIn(state, index.letters(), segmentsOf([...dirs][0]!))
    const why = letter ? await drive.ensure(letter) : "the patch doesn't name it"
    if (!letter || why) throw new NotShared(`its drive letter can't be made here (${why})`)

    const libs: SharedFolder[] = []
    for (const dir of dirs) {
      const path = listFile(folder, dir)
      const listed = parseShareList(await readFile(path, 'utf8'), limits)
      if (typeof listed === 'string') throw new NotShared(listed)
      const { length } = listed.files
      const list = await this.publish(path)
      libs.push({ name: folderName(dir), dir, files: length, bytes: totalSize(listed.files), list })
    }
    const pshare = this.shareProp(this.unchangedDevice(), letter, libs)
    ctx.submit({ op: 'set', id, props: { pshare } }, 'sync', [], true)
    if (!shareOf(ctx.client.doc.get(id))) throw new Error("the session didn't take the change")
    // From now on each pass sends the files that the relay lacks.
    await index.noteHeld(libs)
    return letter
  }

  private async groupByBase(state: SearchableState): Promise<Group[]> {
    const { me } = this.scope
    const { own, libraries } = this.job
    const others = own.content.libs
      .filter((library) => !libraries.includes(library))
      .flatMap(({ root, entries, missing }) => [
        ...entries.map(({ path }) => path),
        ...missing.map((rel) => joinPath(root, rel)),
      ])
    const groups = new Set<Omit<Group, 'token'>>()
    for (const { entries } of libraries) {
      const chosen = await chooseBase(
        state,
        entries.map(({ path }) => path),
        others,
      )
      if ('why' in chosen) throw new NotShared(chosen.why)
      groups.add({ base: chosen.base, files: [...entries] })
    }
    for (const inner of groups) {
      const outer = groups
        .values()
        .find((group) => group !== inner && withinWin(inner.base, group.base))
      if (!outer) continue
      outer.files.push(...inner.files)
      groups.delete(inner)
    }
    return Array.from(groups, ({ base, files }) => {
      const lines = files.map(({ path, size, fp }) =>
        [path.slice(base.length).toLowerCase(), size, fp].join('\t'),
      )
      return {
        base,
        files,
        token: shareToken(me.peer || me.name, base.toLowerCase(), ...lines.sort()),
      }
    })
  }

  /** The letter of the session's first share binds all later ones. */
  private async letter(): Promise<string> {
    const { ctx, drive, letters } = this.scope
    const sessionLetter = sharesIn(ctx.client.doc)[0]?.share.drive
    if (sessionLetter === undefined) {
      const chosen = await drive.chooseLetter(letters)
      if ('tried' in chosen) throw new NotShared(noLetterText(chosen.tried))
      return chosen.letter
    }
    const why = await drive.ensure(sessionLetter)
    if (why) throw new NotShared(`the session's drive letter can't be made here (${why})`)
    return sessionLetter
  }

  private placeOf({ base, face }: MovedFolder, path: string): string {
    const place = storePath(this.scope.store, face, belowBase(base, path))
    if (!place) throw new NotShared(`${path} can't be put in Vantoro's store`)
    return place
  }

  private async copy(folder: MovedFolder): Promise<void> {
    const { ctx, index, realPath } = this.scope
    for (const { path, size } of folder.files) {
      const place = this.placeOf(folder, path)
      // A proven copy stays: Live may be playing it, and Windows wouldn't let it be replaced.
      if (index.holdsUnder(topOf(folder.face)) && (await sameSize(place, size))) continue
      if (!this.scope.loop.started) throw new Error('no longer wanted')
      await this.job.files.withRoom(place, size, () =>
        copyInto(realPath(path), place, size, ctx.computer),
      )
    }
  }

  /** Answers the check of the relocated state. */
  private async prove(
    oldFile: string,
    newFile: string,
    moved: readonly MovedFolder[],
    letter: string,
  ): Promise<ContentResult> {
    const { content, store } = this.scope
    const { id, own } = this.job
    const before = own.content.sound
      ? own.content
      : ((await content.checkFile(id, oldFile)).content ?? own.content)
    const { content: after, why } = await content.checkFile(id, newFile)
    if (!after)
      throw new NotShared(`the check of the patch pointed at Vantoro's drive couldn't run (${why})`)
    const fault = proveRelocation(before, after, moved, store, letter)
    if (fault)
      throw new NotShared(`the patch pointed at Vantoro's drive didn't prove the same: ${fault}`)
    return after
  }

  private unchangedDevice(): DocNode {
    const { ctx, plugins, loop } = this.scope
    const { id, own } = this.job
    if (!loop.started) throw new Error('no longer wanted')
    const device = ctx.client.doc.get(id)
    const live = ctx.shadow.get(ctx.ids.toLive(id))
    const isNewerHere = live !== undefined && device && soundStanding(plugins, device, live).ahead
    if (!device || fileHash(device.props.pluginState) !== own.sha || isNewerHere)
      throw new PatchChanged()
    return device
  }

  /** The person's Live plays the same from their own folder, so a sound that they just picked comes first. */
  private loadOnceTold(sha: string): void {
    const { ctx, plugins, hooks, loop } = this.scope
    const { id } = this.job
    plugins.noteApplied(id, sha, textProp(ctx.shadow.get(ctx.ids.toLive(id)), '_pstate'))
    const load = (): void => {
      if (loop.started && plugins.retake(id, sha)) hooks.dirty?.(id)
    }
    ctx.clock.after(TOLD_MS, load, true)
  }

  /** With `about`, a later run delivers the file if this one's upload is cut short. */
  private publish(path: string, about?: ShareAbout): Promise<FileRef> {
    const { ctx, loop } = this.scope
    const { id, files } = this.job
    const wanted = (): boolean => loop.started && ctx.client.doc.has(id)
    return announce(files, path, wanted, ctx.folder, about).announced
  }

  private async publishFolder(folder: MovedFolder): Promise<SharedFolder> {
    const { base, face } = folder
    const files: ListedFile[] = []
    for (const { path } of folder.files) {
      const { sha256, size, name } = await this.publish(this.placeOf(folder, path))
      files.push({ rel: belowBase(base, path).replaceAll('\\', '/'), sha256, size, name })
    }
    // Whatever order a patch reads them in: another patch with the same files names the same list.
    files.sort((a, b) => compareText(a.rel, b.rel))
    const file = listFile(this.scope.dir, face)
    await writeJsonAtomic(file, { v: 1, kind: LIST_KIND, files }, this.scope.ctx.computer)
    const list = await this.publish(file)
    return { name: folderName(base), dir: face, files: files.length, bytes: totalSize(files), list }
  }

  private shareProp(device: DocNode, drive: string, libs: SharedFolder[]): ContentShare {
    const { peer, name } = this.scope.me
    const faces = new Set(libs.map(({ dir }) => faceKey(dir)))
    const earlier = shareOf(device)?.libs.filter(({ dir }) => !faces.has(faceKey(dir))) ?? []
    return {
      v: 1,
      ...(peer && { by: peer.slice(0, 64) }),
      ...(name && { name: name.slice(0, 64) }),
      drive,
      libs: [...earlier, ...libs].slice(-MAX_SHARE_LIBS),
    }
  }
}
