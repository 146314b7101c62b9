// The presence fields about plug-in sounds: which ones a peer needs, and which it can provide. Who
// makes a sound follows from these lists alone.
import { MAX_RENDER_DEVICES } from '@vantoro/core'
import type { PeerInfo, RenderWords } from '@vantoro/core'

type List = keyof RenderWords
type Lists = Partial<Record<List, Iterable<string>>>

export interface CaptureWords {
  live: readonly string[]
  need: readonly string[]
}

/** Without repeats, cut to what a presence may hold, and without empty lists. */
function wordsOf(lists: Lists): RenderWords | undefined {
  const filled = Object.entries(lists)
    .map(([name, ids]) => [name, [...new Set(ids)].slice(0, MAX_RENDER_DEVICES)] as const)
    .filter(([, ids]) => ids.length > 0)
  return filled.length > 0 ? Object.fromEntries(filled) : undefined
}

/** This computer's one record, from the words of its three workers. */
export function renderWords(
  plugins: RenderWords | undefined,
  capture: CaptureWords = { live: [], need: [] },
  effects: readonly string[] = [],
  effectsSoon: readonly string[] = [],
): RenderWords | undefined {
  const can = [...new Set([...effects, ...(plugins?.can ?? [])])].slice(0, MAX_RENDER_DEVICES)
  return wordsOf({
    need: [...(plugins?.need ?? []), ...capture.need],
    can,
    live: capture.live,
    soon: [...effectsSoon, ...(plugins?.soon ?? [])].filter((id) => !can.includes(id)),
  })
}

/** A worker's lists as it published them last. */
export class PublishedWords {
  private readonly advertise: () => void
  private words: RenderWords | undefined

  constructor(advertise: () => void) {
    this.advertise = advertise
  }

  get current(): RenderWords | undefined {
    return this.words
  }

  /** The presence is sent again only when a list, or its order, changed. */
  publish(lists: Lists): void {
    const words = wordsOf(lists)
    if (JSON.stringify(words) === JSON.stringify(this.words)) return
    this.words = words
    this.advertise()
  }
}

export const peersListing = (peers: readonly PeerInfo[], list: List, id: string): PeerInfo[] =>
  peers.filter(({ focus }) => focus?.render?.[list]?.includes(id))

/** The names of those among them who may edit, and so may share a sound. */
export const editorsListing = (peers: readonly PeerInfo[], list: List, id: string): string[] =>
  peersListing(peers, list, id)
    .filter(({ role }) => role !== 'viewer')
    .map(({ name }) => name)
