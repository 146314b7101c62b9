// What has been read from the session's templates: their content keys and their files. With these, a
// peer can share a device again though it lacks a pack or a file of it.
import { isFileRef } from '@vantoro/core'
import type { DocNode, FileRef } from '@vantoro/core'
import type { PackFileRef } from '../../../context/index.ts'
import {
  contentKey,
  isInUse,
  isPackSample,
  packSampleOf,
  placeholderSha,
  presetXml,
  readPreset,
  sampleKey,
  scanFileRefs,
} from '../../../sets/index.ts'
import type { PackSample } from '../../../sets/index.ts'
import type { LocalCopies } from '../manager-parts.ts'

export function presetFilesOf(node: DocNode | undefined): PackFileRef[] {
  const listed = node?.props.presetFiles
  return Array.isArray(listed) ? listed.filter(isFileRef) : []
}

export class TemplateIndex {
  private readonly samples: LocalCopies
  private readonly keys = new Map<string, string>()
  private readonly packsByTemplate = new Map<string, PackSample[]>()
  private readonly byKey = new Map<string, PackSample>()
  private readonly bySha = new Map<string, PackSample>()
  /** By SHA-256: the size and checksum under which Live knows a shared file. */
  private readonly sampleKeys = new Map<string, string>()

  constructor(samples: LocalCopies) {
    this.samples = samples
  }

  /** Returns the template's content key. */
  learn(sha: string, template: string): string {
    const key = contentKey(template)
    this.keys.set(sha, key)
    this.learnFiles(sha, template)
    return key
  }

  keyOf(preset: FileRef): string | undefined {
    return (
      this.keys.get(preset.sha256) ?? this.read(preset, (xml) => this.learn(preset.sha256, xml))
    )
  }

  /** Undefined while the template isn't in the cache or can't be read. */
  packSamplesOf(preset: FileRef): PackSample[] | undefined {
    const { sha256 } = preset
    return (
      this.packsByTemplate.get(sha256) ?? this.read(preset, (xml) => this.learnFiles(sha256, xml))
    )
  }

  sampleLike(file: { size: number; crc: number }): PackSample | undefined {
    return this.byKey.get(sampleKey(file) ?? '')
  }

  sampleWithSha(sha: string | null | undefined): PackSample | undefined {
    return sha ? this.bySha.get(sha) : undefined
  }

  sampleKeyOf(sha: string): string | undefined {
    return this.sampleKeys.get(sha)
  }

  /** Undefined while the preset's file isn't there, or can't be read. */
  read<T>(preset: FileRef, use: (xml: string) => T): T | undefined {
    const path = this.samples.cachedPath(preset)
    try {
      return path ? use(presetXml(readPreset(path))) : undefined
    } catch {
      return undefined
    }
  }

  private learnFiles(sha: string, template: string): PackSample[] {
    // A text cut from the template would keep all of it in memory.
    const blocks = structuredClone(scanFileRefs(template).filter(isInUse))
    for (const block of blocks) {
      const [file, key] = [placeholderSha(block.path), sampleKey(block)]
      if (file && key) this.sampleKeys.set(file, key)
    }
    const samples = blocks.filter(isPackSample).map(packSampleOf)
    this.packsByTemplate.set(sha, samples)
    for (const sample of samples) {
      const key = sampleKey(sample)
      if (key && (sample.sha || !this.byKey.get(key)?.sha)) this.byKey.set(key, sample)
      if (sample.sha) this.bySha.set(sample.sha, sample)
    }
    return samples
  }
}
