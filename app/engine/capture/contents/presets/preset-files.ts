// The files of one preset that is being shared: what becomes of each reference in its template, and
// which files a collaborator needs beside it.
import { MAX_PRESET_FILES, messageOf } from '@vantoro/core'
import type { FileRef, Logger } from '@vantoro/core'
import type { FolderLedgerPort, PackFileRef, Wanted } from '../../../context/index.ts'
import {
  BY_PATH,
  isAbsolutePath,
  isAudioName,
  isInUse,
  isPackSample,
  isPlaceholder,
  isSharedPatch,
  isUnresolvedSample,
  isUserSample,
  lastSegment,
  packRefOf,
  placeholderSha,
  sampleKey,
  scanFileRefs,
  toTemplate,
} from '../../../sets/index.ts'
import type { FileRefBlock, PackRef, PackSample, TemplatePlan } from '../../../sets/index.ts'
import { announce } from '../announce.ts'
import type { Announcement } from '../announce.ts'
import type { LocalCopies, SessionFiles } from '../manager-parts.ts'
import type { FileFinder } from './file-finder.ts'
import { PresetError, assertWanted } from './preset-error.ts'
import type { TemplateIndex } from './template-index.ts'

export interface FileSources {
  files: SessionFiles
  samples: LocalCopies
  finder: FileFinder
  index: TemplateIndex
  log: Logger
  folder: FolderLedgerPort
  /** Of the device. */
  liveId: string
}

export interface Template {
  template: string
  files: PackFileRef[]
  left: string[]
  uploads: Promise<unknown>[]
}

/** `listedBefore`: the files of the device's present preset in the session. */
export function makeTemplate(
  sources: FileSources,
  xml: string,
  listedBefore: readonly PackFileRef[],
  wanted: Wanted,
): Promise<Template> {
  return new PresetFiles(sources, listedBefore, wanted).templateOf(xml)
}

interface OwnShare {
  block: FileRefBlock
  /** Null for a file that is found nowhere on this computer. */
  share: Announcement | null
}

class PresetFiles {
  private readonly sources: FileSources
  private readonly listedBefore: Map<string, PackFileRef>
  private readonly wanted: Wanted
  private readonly plans = new Map<number, TemplatePlan>()
  /** By the path that the preset names. */
  private readonly ownShares = new Map<string, OwnShare>()
  /** By the file's place on this computer. */
  private readonly packShares = new Map<string, Announcement & { blocks: FileRefBlock[] }>()
  /** Files that the session has already, by SHA-256. */
  private readonly reused = new Map<string, PackFileRef>()
  private readonly left: string[] = []

  constructor(sources: FileSources, listedBefore: readonly PackFileRef[], wanted: Wanted) {
    this.sources = sources
    this.listedBefore = new Map(listedBefore.map((ref) => [ref.sha256, ref]))
    this.wanted = wanted
  }

  async templateOf(xml: string): Promise<Template> {
    for (const block of scanFileRefs(xml)) this.decide(block)
    const shas = new Map<string, string>()
    const needed = [
      ...(await this.ownFiles(shas)),
      ...(await this.packFiles()),
      ...this.reused.values(),
    ]
    const files = this.capped(needed)
    const ownShares = [...this.ownShares.values()].map(({ share }) => share)
    const shares = [...ownShares, ...this.packShares.values()]
    const uploads = shares.flatMap((share) => (share ? [share.done] : []))
    return { template: toTemplate(xml, shas, this.plans), files, left: this.left, uploads }
  }

  private decide(block: FileRefBlock): void {
    if (!isInUse(block)) return this.keepNameOnly(block)
    if (isPackSample(block)) return this.sharePackSample(block)
    const learned = this.learnedPackSample(block)
    if (learned) return this.pointAtPack(block, learned.pack, learned)
    // A rack that was written here from the session's template still names that one's files.
    const earlier = this.listedBefore.get(placeholderSha(block.path) ?? '')
    if (earlier) this.reused.set(earlier.sha256, earlier)
    else if (isUserSample(block) || isSharedPatch(block)) this.shareOwn(block)
  }

  private keepNameOnly(block: FileRefBlock): void {
    const { start, packId, path } = block
    if (packId) this.plans.set(start, { kind: 'pack', pack: packRefOf(block) })
    else if (path && !isPlaceholder(path)) this.plans.set(start, { kind: 'local' })
  }

  private sharePackSample(block: FileRefBlock): void {
    const { finder, index } = this.sources
    const path = finder.shareablePackFile(block)
    if (!path) {
      const learned = index.sampleWithSha(placeholderSha(block.path)) ?? index.sampleLike(block)
      return this.pointAtPack(block, packRefOf(block), learned)
    }
    const share = this.packShares.get(path) ?? { ...this.announce(path), blocks: [] }
    share.blocks.push(block)
    this.packShares.set(path, share)
  }

  /** The pack sample of which Live plays our copy, or which it failed to find. */
  private learnedPackSample(block: FileRefBlock): PackSample | undefined {
    const { samples, index } = this.sources
    if (isUnresolvedSample(block)) return index.sampleLike(block)
    const mayBeCopy = isAbsolutePath(block.path) && isAudioName(block.path)
    return mayBeCopy ? index.sampleWithSha(samples.copyOf(block.path)) : undefined
  }

  private pointAtPack({ start }: FileRefBlock, pack: PackRef, learned?: PackSample): void {
    if (!learned?.sha) return void this.plans.set(start, { kind: 'pack', pack })
    const { sha, size } = learned
    const ref = this.listedBefore.get(sha) ?? {
      sha256: sha,
      name: lastSegment(pack.relPath) || 'sample',
      size,
    }
    this.plans.set(start, { kind: 'file', sha, pack })
    if (!this.reused.has(sha)) this.reused.set(sha, { ...ref, pack: pack.packId })
  }

  private shareOwn(block: FileRefBlock): void {
    if (this.ownShares.has(block.path)) return
    const found = this.sources.finder.ownFile(block)
    this.ownShares.set(block.path, { block, share: found ? this.announce(found) : null })
  }

  /** A file that is only missing here, as on a drive that is out, stays in the session's preset. */
  private sharedBefore(block: FileRefBlock): PackFileRef | undefined {
    const { samples, index } = this.sources
    const copied = this.listedBefore.get(samples.copyOf(block.path) ?? '')
    if (copied) return copied
    const [key, name] = [sampleKey(block), lastSegment(block.path)]
    const alike = [...this.listedBefore.values()].filter((ref) => {
      const known = index.sampleKeyOf(ref.sha256)
      if (key && known) return key === known
      return ref.name === name && (block.size === 0 || block.size === ref.size)
    })
    const named = alike.length > 1 ? alike.filter((ref) => ref.name === name) : alike
    return named.length === 1 ? named[0] : undefined
  }

  private announce(path: string): Announcement {
    const { files, folder, liveId } = this.sources
    return announce(files, path, this.wanted, folder, { kind: 'sample', liveId })
  }

  private async ownFiles(shas: Map<string, string>): Promise<FileRef[]> {
    const refs: FileRef[] = []
    for (const [path, { block, share }] of this.ownShares) {
      const ref = (share && (await this.hashed(share, path))) ?? this.sharedBefore(block)
      if (ref) {
        shas.set(path, ref.sha256)
        // A copy in the cache is named by its content: the others keep the name that they know.
        refs.push({ ...ref, name: this.listedBefore.get(ref.sha256)?.name ?? ref.name })
      } else if (share || !isSharedPatch(block) || block.relType !== BY_PATH) this.left.push(path)
    }
    return refs
  }

  private async packFiles(): Promise<PackFileRef[]> {
    const refs: PackFileRef[] = []
    for (const [path, share] of this.packShares) {
      const ref = await this.hashed(share, path)
      for (const block of share.blocks) {
        const pack = packRefOf(block)
        this.plans.set(
          block.start,
          ref ? { kind: 'file', sha: ref.sha256, pack } : { kind: 'pack', pack },
        )
      }
      if (ref) refs.push({ ...ref, pack: share.blocks[0]!.packId })
    }
    return refs
  }

  /** Null when the file can't be shared: the preset goes without it. */
  private hashed({ announced }: Announcement, path: string): Promise<FileRef | null> {
    return announced.catch((error) => {
      assertWanted(this.wanted)
      this.sources.log.warn('could not share a sample of a preset', {
        path,
        error: messageOf(error),
      })
      return null
    })
  }

  /** Each content once, and no more than the document takes: pack files give way, as packs can be installed. */
  private capped(needed: readonly PackFileRef[]): PackFileRef[] {
    const files = new Map<string, PackFileRef>()
    for (const ref of needed) if (!ref.pack && !files.has(ref.sha256)) files.set(ref.sha256, ref)
    if (files.size > MAX_PRESET_FILES) {
      const message = `it uses ${files.size} samples of its own, more than is shared (${MAX_PRESET_FILES})`
      throw new PresetError('too_big', message)
    }
    for (const ref of needed) {
      if (files.size < MAX_PRESET_FILES && !files.has(ref.sha256)) files.set(ref.sha256, ref)
    }
    for (const [start, plan] of this.plans) {
      if (plan.kind === 'file' && plan.pack && !files.has(plan.sha)) {
        this.plans.set(start, { kind: 'pack', pack: plan.pack })
      }
    }
    return [...files.values()]
  }
}
