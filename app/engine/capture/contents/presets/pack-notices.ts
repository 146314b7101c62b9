// What the person is told of a preset's pack samples that this Live's packs don't provide.
import { decimalSizeText } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import type { PackSample } from '../../../sets/index.ts'
import type { FileFinder } from './file-finder.ts'

const wordsFor = (count: number) =>
  count === 1
    ? { sample: 'sample', they: "it's", it: 'it', copy: 'copy', is: 'is' }
    : { sample: 'samples', they: "they're", it: 'them', copy: 'copies', is: 'are' }

/** `partly`: this Live has the pack, but not these files in it. */
function packCopiesMessage(
  device: string,
  count: number,
  bytes: number,
  author: string,
  pack: string,
  partly: boolean,
): string {
  const { sample, they, it, copy } = wordsFor(count)
  const why = partly
    ? `${they} from Ableton's “${pack}”, and this Live's “${pack}” doesn't have ${it}`
    : `${they} from Ableton's “${pack}” pack, which this Live doesn't have`
  return `The ${device}'s ${count} ${sample} (${decimalSizeText(bytes)}) came from ${author}: ${why}. Live plays the ${copy} Vantoro put in your project; once you install the pack, it may play either.`
}

function packMissingMessage(device: string, count: number, pack: string): string {
  const { sample, is, it } = wordsFor(count)
  return `The ${device}'s ${count} ${sample} ${is} from the pack “${pack}”, which this Live doesn't have, and the computer the ${device} came from didn't have ${it} either: install “${pack}” in Live to hear ${it}.`
}

export interface PackNotice {
  pack: string
  code: 'pack_samples' | 'pack_missing'
  count: number
  message: string
}

export interface LoadedPreset {
  device: string
  author: string
  listed: readonly FileRef[]
  /** The template's pack samples that this Live's packs don't provide. */
  lacking: readonly PackSample[]
}

export function packNotices(
  { device, author, listed, lacking }: LoadedPreset,
  finder: Pick<FileFinder, 'hasPack'>,
): PackNotice[] {
  const sizes = new Map(listed.map(({ sha256, size }) => [sha256, size]))
  const notices: PackNotice[] = []
  for (const [pack, samples] of Map.groupBy(lacking, ({ pack }) => pack.packId || pack.packName)) {
    const { packId, packName } = samples[0]!.pack
    const name = packName || packId
    // Several zones may play one file.
    const copies = new Map<string, number>()
    const missing = new Set<string>()
    for (const { sha, size, crc, pack: source } of samples) {
      if (sha) copies.set(sha, sizes.get(sha) ?? size)
      else missing.add(`${source.relPath} ${size} ${crc}`)
    }
    if (copies.size > 0) {
      const bytes = [...copies.values()].reduce((sum, size) => sum + size)
      const message = packCopiesMessage(
        device,
        copies.size,
        bytes,
        author,
        name,
        finder.hasPack(packId),
      )
      notices.push({ pack, code: 'pack_samples', count: copies.size, message })
    }
    if (missing.size > 0) {
      const message = packMissingMessage(device, missing.size, name)
      notices.push({ pack, code: 'pack_missing', count: missing.size, message })
    }
  }
  return notices
}
