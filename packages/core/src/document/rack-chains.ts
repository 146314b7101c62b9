// A rack names its own chains by their places. Once chains came, went or changed places, what was said of
// one would be said of another. This finds out which chain is where.
import { valuesEqual } from '../base/index.ts'
import type { Json } from '../base/index.ts'
import { OVERRIDE_PREFIX } from '../schema/index.ts'
import type { Doc } from './doc.ts'
import type { DocChange, Props } from './types.ts'

/** From a chain's place before, such as "2" or "r0", to its place now. A chain that is gone has none. */
export type ChainMoves = ReadonlyMap<string, string>

interface Chain {
  place: string
  settings: Props
}

type Alike = (a: Chain, b: Chain) => boolean

const CHAIN_KEY = new RegExp(`^((?:${OVERRIDE_PREFIX})?c:)(r?\\d+)(:[^:]+)$`)
const NAME = 'c::name'
const NOTE = 'c::in'
const FIRST_RETURN = 1000

/** No key can be taken off a node, so this is the name of a place that no chain has any more. */
export const NO_CHAIN = false

/** The place of the rack's own chain that the key is about; undefined for any other key. */
export const chainPlaceOf = (key: string): string | undefined => CHAIN_KEY.exec(key)?.[2]

export const chainKeyAt = (key: string, place: string): string =>
  key.replace(CHAIN_KEY, (_, start: string, __, end: string) => start + place + end)

/** The key under which the same is said now; undefined when its chain is gone. */
export function followChain(key: string, moves: ChainMoves): string | undefined {
  const place = chainPlaceOf(key)
  const now = place === undefined ? undefined : moves.get(place)
  return place === undefined ? key : now && chainKeyAt(key, now)
}

export const followChains = (props: Props, moves: ChainMoves): Props =>
  Object.fromEntries(
    Object.entries(props).flatMap(([key, value]) => {
      const now = followChain(key, moves)
      return now === undefined ? [] : [[now, value]]
    }),
  )

const isReturn = ({ place }: Chain): boolean => place.startsWith('r')
const rankOf = (chain: Chain): number =>
  isReturn(chain) ? FIRST_RETURN + Number(chain.place.slice(1)) : Number(chain.place)

function chainsOf(props: Props): Chain[] {
  const chains = new Map<string, Props>()
  for (const [key, value] of Object.entries(props)) {
    const [, start = '', place, setting = ''] = CHAIN_KEY.exec(key) ?? []
    if (place === undefined || value === null) continue
    if (!chains.has(place)) chains.set(place, {})
    chains.get(place)![start + setting] = value
  }
  return Array.from(chains, ([place, settings]) => ({ place, settings }))
    .filter(({ settings }) => typeof settings[NAME] === 'string')
    .sort((a, b) => rankOf(a) - rankOf(b))
}

const sameSettings: Alike = (a, b) => valuesEqual(a.settings, b.settings)
const sameName: Alike = (a, b) => a.settings[NAME] === b.settings[NAME]
/** A drum rack's pad keeps its note. */
const sameNote: Alike = (a, b) => NOTE in a.settings && a.settings[NOTE] === b.settings[NOTE]

/**
 * Each chain is found by all that is said of it, else by its name, and one that got another name by its note or its
 * neighbours, unless `keepNames` rules that out. Null when every chain is where it was.
 */
export function chainMoves(before: Props, now: Props, keepNames = false): ChainMoves | null {
  const [olds, news] = [chainsOf(before), chainsOf(now)]
  const found = new Map<Chain, Chain>()
  const taken = new Set<Chain>()
  const pair = (old: Chain | undefined, one: Chain | undefined, alike?: Alike): boolean => {
    if (!old || !one || found.has(old) || taken.has(one)) return false
    if (isReturn(old) !== isReturn(one) || alike?.(old, one) === false) return false
    found.set(old, one)
    taken.add(one)
    return true
  }
  for (let at = 0; pair(olds[at], news[at], sameSettings);) at++
  for (let at = 1; pair(olds.at(-at), news.at(-at), sameSettings);) at++
  for (const alike of [sameSettings, sameName])
    for (const old of olds) news.some((one) => pair(old, one, alike))
  for (const old of keepNames ? [] : olds) {
    const isAlone = olds.filter((one) => sameNote(old, one)).length === 1
    const alike = news.filter((one) => sameNote(old, one))
    if (isAlone && alike.length === 1) pair(old, alike[0])
  }

  // As many as before between the same two: they got other names.
  let [from, first] = [0, 0]
  for (let at = 0; at <= olds.length && !keepNames; at++) {
    const old = olds[at]
    const next = old && found.get(old)
    if (old && !next) continue
    const end = next ? news.indexOf(next) : news.length
    if (end - first === at - from)
      for (let i = from; i < at; i++) pair(olds[i], news[first + i - from])
    from = at + 1
    first = end + 1
  }
  const isSame =
    olds.length === news.length && olds.every((old) => found.get(old)?.place === old.place)
  return isSame ? null : new Map(Array.from(found, ([old, one]) => [old.place, one.place]))
}

const hasName = (props: Props, name: Json | undefined): boolean =>
  chainsOf(props).some(({ settings }) => settings[NAME] === name)

/**
 * By device: where the chains are of each rack whose contents these changes replaced. `formerNames`, by key: those
 * that whoever made the contents may have known.
 */
export function movedChains(
  changes: readonly DocChange[],
  doc: Doc,
  keepNames?: boolean,
  formerNames?: (id: string) => Props,
): Map<string, ChainMoves> {
  const moved = new Map<string, ChainMoves>()
  const settings = changes.filter((change) => change.kind === 'set')
  for (const { id } of settings.filter(({ key }) => key === 'preset')) {
    const now = doc.get(id)?.props
    if (!now) continue
    const before = { ...now }
    for (const { key, prev } of settings.filter((change) => change.id === id).toReversed()) {
      if (prev === undefined) delete before[key]
      else before[key] = prev
    }
    for (const [key, name] of Object.entries(formerNames?.(id) ?? {}))
      if (hasName(now, name) && !hasName(now, before[key])) before[key] = name
    const moves = chainMoves(before, now, keepNames)
    if (moves) moved.set(id, moves)
  }
  return moved
}
