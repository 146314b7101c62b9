// What a resync does with the text of whole Sets. Each blocks for seconds when they are large, so the hook
// `apart` has a thread do it. Sets come and go zipped, as they lie on disk and travel.
import { gzipSync } from 'node:zlib'
import { readAls, readSharedXml } from '../../live/index.ts'
import {
  fillTemplate,
  isPackSample,
  isSharedPatch,
  isUserSample,
  scanFileRefs,
  toTemplate,
  withoutPluginStates,
} from '../presets/index.ts'
import type { FileRefBlock, TemplatePlan } from '../presets/index.ts'
import { compareSets } from './compared-sets.ts'
import { soundsIn } from './copied-sounds.ts'
import { rewriteTrackIds, trackIdsIn } from './track-ids.ts'

const HEADER_LENGTH = 4096

type ByKey = ReadonlyMap<string, string>
type IdsById = Parameters<typeof rewriteTrackIds>[1]

interface NamesInSet {
  /** The beginning of the text, which tells the Live that wrote it. */
  header: string
  /** Samples and patches that aren't part of Live. */
  files: FileRefBlock[]
  trackIds: string[]
}

function namesIn(set: Uint8Array): NamesInSet {
  const xml = readSharedXml(set)
  const travels = (block: FileRefBlock): boolean =>
    isUserSample(block) || isSharedPatch(block) || isPackSample(block)
  return {
    header: xml.slice(0, HEADER_LENGTH),
    files: scanFileRefs(xml).filter(travels),
    trackIds: trackIdsIn(xml),
  }
}

interface SharedNames {
  /** By path. */
  shas: ByKey
  /** By the place in the text. */
  plans: ReadonlyMap<number, TemplatePlan>
  /** Document ids by Live's. */
  ids: IdsById
}

/** The Set as any computer can fill it. */
const toShared = (set: Uint8Array, { shas, plans, ids }: SharedNames): Uint8Array =>
  gzipSync(rewriteTrackIds(toTemplate(readAls(set), shas, plans), ids))

interface OwnNames {
  /** Both by SHA-256: of fetched files, and of those in this Live's own packs. */
  paths: ByKey
  inPacks: ByKey
  /** Live's ids by the document's. */
  ids: IdsById
  /** What the plug-ins hold stays out. */
  bare: boolean
}

function fromShared(shared: Uint8Array, { paths, inPacks, ids, bare }: OwnNames): Uint8Array {
  const xml = rewriteTrackIds(fillTemplate(readAls(shared), paths, inPacks), ids)
  return gzipSync(bare ? withoutPluginStates(xml) : xml)
}

export const SET_WORK = { compareSets, namesIn, toShared, fromShared, soundsIn }

type SetWork = typeof SET_WORK

export type WorkApart = <K extends keyof SetWork>(
  kind: K,
  ...input: Parameters<SetWork[K]>
) => Promise<ReturnType<SetWork[K]>>
