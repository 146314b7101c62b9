// Holds this computer's Set ("here") against another ("there"), element by element and fact by fact.
import { compareFormats, compareLiveVersions } from '../../setup/index.ts'
import type { SetBuild } from '../../setup/index.ts'
import { nearFloats } from './numbers.ts'
import type { CompareOptions, ElementReport, SetCompareReport } from './types.ts'
import type { SetElement, SetModel } from './types.ts'

const MAX_DIFFS = 20
const ELEMENT_KEY = /\b(?:track|return):[\w#-]+/g

interface Rules extends CompareOptions {
  buildsDiffer: boolean
  /** This Set's keys by the other's, where they differ. */
  aliases: ReadonlyMap<string, string>
}

export function compareModels(
  here: SetModel,
  there: SetModel,
  options: CompareOptions = {},
): SetCompareReport {
  const buildsDiffer = !sameBuild(here.build, there.build)
  const aliases = new Map([
    ...pairOtherIds(here, there, 'track'),
    ...pairOtherIds(here, there, 'return'),
  ])
  const rules = { ...options, buildsDiffer, aliases }
  const elements = [...there.elements.values()].map((theirs) => {
    const hereKey = aliases.get(theirs.key)
    const mine = here.elements.get(hereKey ?? theirs.key)
    const entry = mine ? compareFacts(mine, theirs, rules) : newEntry(theirs, 'only-there')
    return hereKey === undefined ? entry : { ...entry, hereKey }
  })
  const paired = new Set(aliases.values())
  for (const [key, mine] of here.elements) {
    if (!there.elements.has(key) && !paired.has(key)) elements.push(newEntry(mine, 'only-here'))
  }
  return {
    equal: elements.every(({ state }) => state === 'equal'),
    otherIds: aliases.size,
    buildsDiffer,
    here: here.build,
    there: there.build,
    elements,
  }
}

function newEntry({ key, kind, name }: SetElement, state: ElementReport['state']): ElementReport {
  return { key, kind, name, state, diffs: [], total: 0, todo: 0, build: 0 }
}

function compareFacts(mine: SetElement, theirs: SetElement, rules: Rules): ElementReport {
  const entry = newEntry(theirs, 'equal')
  const differs = (place: string, here: string | null, there: string | null): void => {
    if (rules.buildsDiffer && (here === null || there === null)) {
      entry.build++
      return
    }
    const todo = (here === null ? theirs : mine).todo.has(place)
    entry.state = 'differs'
    entry.total++
    if (todo) entry.todo++
    if (entry.diffs.length < (rules.maxDiffs ?? MAX_DIFFS)) {
      entry.diffs.push({ place, here, there, todo })
    }
  }
  theirs.facts.everyDifference(mine.facts, (place, there, here) => {
    if (here === null || !sameFact(place, here, there, rules)) differs(place, here, there)
    return true
  })
  mine.facts.everyDifference(theirs.facts, (place, here, there) => {
    if (there === null) differs(place, here, null)
    return true
  })
  return entry
}

function sameFact(place: string, here: string, written: string, rules: Rules): boolean {
  const { aliases, floatSteps = 0, sameValue } = rules
  const there =
    aliases.size > 0 ? written.replace(ELEMENT_KEY, (key) => aliases.get(key) ?? key) : written
  if (here === there || (floatSteps > 0 && nearFloats(here, there, floatSteps))) return true
  return sameValue?.(place, here, there) ?? false
}

function sameBuild(a: SetBuild, b: SetBuild): boolean {
  if (a.live && b.live && compareLiveVersions(a.live, b.live) !== 0) return false
  const order = compareFormats(a, b)
  return order === null ? a.creator === b.creator && a.minorVersion === b.minorVersion : order === 0
}

/** Pairs the tracks whose key only one Set has: their key and this Set's. */
function pairOtherIds(
  here: SetModel,
  there: SetModel,
  kind: 'track' | 'return',
): [theirs: string, mine: string][] {
  const lonely = (model: SetModel, other: SetModel): SetElement[] =>
    [...model.elements.values()].filter((one) => one.kind === kind && !other.elements.has(one.key))
  const [mine, theirs] = [new Set(lonely(here, there)), new Set(lonely(there, here))]
  const pairs: [string, string][] = []
  const pairBy = (fits: (own: SetElement, other: SetElement) => boolean): void => {
    for (const other of theirs) {
      const own = mine.values().find((candidate) => fits(candidate, other))
      if (!own) continue
      pairs.push([other.key, own.key])
      mine.delete(own)
      theirs.delete(other)
    }
  }
  const isOnlyOne = (among: Set<SetElement>, name: string): boolean =>
    [...among].filter((element) => element.name === name).length === 1

  pairBy((own, other) => own.facts.equals(other.facts))
  pairBy((own, { name }) => own.name === name && isOnlyOne(mine, name) && isOnlyOne(theirs, name))
  // Two tracks that both have an id are different tracks, even in one position.
  pairBy((own, other) => own.index === other.index && (own.key + other.key).includes('#'))
  return pairs
}
