// Takes a change of a rack's devices back in the rack's file, though others have changed other chains since.
import { contentKey } from './content-key.ts'
import { withoutPluginStates } from './plugin-states.ts'
import { fileChains, withDevices } from './rack-file.ts'
import type { FileChain } from './rack-file.ts'
import { replaceSpans } from './spans.ts'
import type { SpanEdit } from './spans.ts'

/**
 * The values of knobs, which travel by themselves as plug-ins' states do, what only Live on Windows writes, and which
 * Live wrote the file.
 */
const NOT_COMPARED = /<Manual Value="[^"]*"|\r|<Ableton [^>]*>/g
const FORMAT = /MinorVersion="[^"]*"/

interface Chain {
  chain: FileChain
  devices: string
  key: string
}

const comparedKey = (xml: string): string =>
  contentKey(withoutPluginStates(xml).replace(NOT_COMPARED, '').trim())

function chainsIn(xml: string): Chain[] | undefined {
  return fileChains(xml)?.chains.map((chain) => {
    const { emptyTag, start, end } = chain.list!
    const devices = emptyTag ? '' : xml.slice(start, end)
    return { chain, devices, key: comparedKey(devices) }
  })
}

const layoutOf = (chains: readonly FileChain[]): string =>
  JSON.stringify(
    chains.map(({ place, entries }) => [place, entries.map((e) => [e.cls, layoutOf(e.chains)])]),
  )

const formatOf = (xml: string): string | undefined => FORMAT.exec(xml)?.[0]

/** Of two racks' files. Versions of Live write a device otherwise: then only where each one is can be compared. */
export function holdSame(one: string, other: string): boolean {
  const [chains, others] = [one, other].map((xml) => fileChains(xml)?.chains)
  if (!chains || !others) return false
  return formatOf(one) === formatOf(other)
    ? comparedKey(one) === comparedKey(other)
    : layoutOf(chains) === layoutOf(others)
}

export interface TakenBack {
  xml: string
  /** Each device stays where it is. */
  keepsLayout: boolean
}

/**
 * `before` and `after` the change. Null where others changed the same chains, and where chains came, went or moved,
 * or devices did on both sides: then nothing says where everything is that is known by its place.
 */
export function takeBackIn(now: string, before: string, after: string): TakenBack | null {
  const texts = [now, before, after]
  const [chains, olds, news] = texts.map(chainsIn)
  if (!chains || !olds || !news || olds.length !== news.length) return null
  if (new Set(texts.map(formatOf)).size > 1) return null

  const [layout, was, became] = [chains, olds, news].map((of) => layoutOf(of.map((c) => c.chain)))
  const keepsLayout = was === became
  if (!keepsLayout && layout !== became) return null

  const changed = [...olds.keys()].filter((i) => olds[i]!.key !== news[i]!.key)
  const hasMoved = changed.some((i) => changed.some((other) => olds[i]!.key === news[other]!.key))
  if (changed.length === 0 || hasMoved) return null
  const edits: SpanEdit[] = []
  // Where others have added or deleted chains, one is found again only if none was, or is, like it.
  const hasSameCount = chains.length === news.length
  for (const i of changed) {
    const isIt = ({ key }: Chain): boolean => key === news[i]!.key
    const [chain, other] = (hasSameCount ? [chains[i]!] : chains).filter(isIt)
    if (!chain || other || (!hasSameCount && news.filter(isIt).length > 1)) return null
    edits.push(withDevices(now, chain.chain, olds[i]!.devices))
  }
  return {
    xml: replaceSpans(
      now,
      edits.sort((a, b) => a.start - b.start),
    ),
    keepsLayout,
  }
}
