// Maps the session's list of a device's parameters onto the list of this Live, whose version may have
// moved, renamed, added or dropped some.
import { liveOwnDevice } from './device-classes.ts'
import { paramName, sameLayout, sameShape } from './param-info.ts'
import type { ParamRenames } from './param-renames.ts'

const NONE = -1

export interface RenamedParam {
  doc: number
  live: number
  /** The document's name. */
  a: string
  /** This Live's name. */
  b: string
}

export class ParamMap {
  /** Both lists are alike. */
  readonly identity: boolean
  /** Every parameter that was found has one index on both sides. */
  readonly aligned: boolean
  readonly renamed: readonly RenamedParam[]
  /** Of the document's, those that this Live lacks. */
  readonly missing: readonly number[]
  /** Of this Live's, those that the document's list lacks. */
  readonly extra: readonly number[]
  private readonly liveOf: readonly number[]
  private readonly docOf: readonly number[]

  constructor(liveOf: number[], docOf: number[], renamed: RenamedParam[]) {
    this.liveOf = liveOf
    this.docOf = docOf
    this.renamed = renamed
    this.aligned = liveOf.every((live, doc) => live === doc || live === NONE)
    this.identity = this.aligned && liveOf.length === docOf.length && !liveOf.includes(NONE)
    this.missing = indexesWhere(liveOf, (doc) => this.toLive(doc) === NONE)
    this.extra = indexesWhere(docOf, (live) => this.toDoc(live) === NONE)
  }

  /** This Live's index of the document's parameter, or -1. */
  toLive(doc: number): number {
    if (doc < this.liveOf.length) return this.liveOf[doc] ?? NONE
    // What a newer Live appended travels under its own index.
    return this.aligned && this.docOf[doc] === NONE ? doc : NONE
  }

  /** The document's index of this Live's parameter, or -1. */
  toDoc(live: number): number {
    const doc = this.docOf[live]
    if (doc === NONE && this.aligned && live >= this.liveOf.length) return live
    return doc ?? NONE
  }
}

const indexesWhere = (list: readonly number[], test: (index: number) => boolean): number[] =>
  Array.from(list.keys()).filter(test)

/** Null for a device that isn't Live's own, or without lists. */
export function mapParams(
  deviceClass: unknown,
  want: unknown,
  have: unknown,
  renames?: ParamRenames,
): ParamMap | null {
  if (!liveOwnDevice(deviceClass) || !Array.isArray(want) || !Array.isArray(have)) return null
  const mapping = new Mapping(want, have)
  if (sameLayout(want, have)) {
    for (const index of want.keys()) mapping.claimRenamed(index, index)
    return mapping.done()
  }
  const unnamedAlike = mapping.byName()
  if (renames) mapping.byOtherName(unnamedAlike, (name) => renames.aliases(deviceClass, name))
  mapping.inRuns()
  return mapping.done()
}

/** The two lists while their parameters are being matched. */
class Mapping {
  private readonly want: readonly unknown[]
  private readonly have: readonly unknown[]
  private readonly liveOf: number[]
  private readonly docOf: number[]
  private readonly renamed: RenamedParam[] = []

  constructor(want: readonly unknown[], have: readonly unknown[]) {
    this.want = want
    this.have = have
    this.liveOf = want.map(() => NONE)
    this.docOf = have.map(() => NONE)
  }

  /** Returns the document's indexes whose names weren't found. */
  byName(): number[] {
    const places = new Map<string, number[]>()
    for (const [live, param] of this.have.entries()) {
      const name = paramName(param)
      if (name !== null) places.set(name, [...(places.get(name) ?? []), live])
    }
    const left: number[] = []
    for (const [doc, param] of this.want.entries()) {
      const name = paramName(param)
      const nameHere = paramName(this.have[doc])
      if (name === null) {
        if (nameHere === null) this.claim(doc, doc)
        continue
      }
      if (nameHere === name && this.claim(doc, doc)) continue
      const [only, ...more] = places.get(name) ?? []
      if (only !== undefined && more.length === 0 && this.claim(doc, only)) continue
      left.push(doc)
    }
    return left
  }

  /** The only parameter of the same shape under an alias of the name. */
  byOtherName(left: readonly number[], aliases: (name: string) => string[]): void {
    for (const doc of left) {
      const others = aliases(paramName(this.want[doc]) ?? '')
      if (others.length === 0) continue
      const fitting = Array.from(this.have.keys()).filter(
        (live) =>
          this.docOf[live] === NONE &&
          others.includes(paramName(this.have[live]) ?? '') &&
          sameShape(this.want[doc], this.have[live]),
      )
      if (fitting.length === 1) this.claimRenamed(doc, fitting[0]!)
    }
  }

  /** Between two parameters that were found, equally long runs of equal shapes are the same ones. */
  inRuns(): void {
    const found = indexesWhere(this.liveOf, (doc) => this.liveOf[doc] !== NONE)
    const anchors = found.map((doc) => [doc, this.liveOf[doc]!] as const)
    let [lastDoc, lastLive] = [-1, -1]
    for (const [doc, live] of [...anchors, [this.want.length, this.have.length] as const]) {
      // Mappings that cross say nothing of what lies between them.
      if (live <= lastLive) return
      const run = doc - lastDoc - 1
      if (run > 0 && run === live - lastLive - 1) this.claimRun(lastDoc + 1, lastLive + 1, run)
      lastDoc = doc
      lastLive = live
    }
  }

  private claimRun(fromDoc: number, fromLive: number, run: number): void {
    const steps = Array.from({ length: run }, (_, step) => step)
    const isSame = steps.every(
      (step) =>
        this.docOf[fromLive + step] === NONE &&
        sameShape(this.want[fromDoc + step], this.have[fromLive + step]),
    )
    if (isSame) for (const step of steps) this.claimRenamed(fromDoc + step, fromLive + step)
  }

  private claim(doc: number, live: number): boolean {
    if (this.docOf[live] !== NONE) return false
    this.liveOf[doc] = live
    this.docOf[live] = doc
    return true
  }

  claimRenamed(doc: number, live: number): void {
    if (!this.claim(doc, live)) return
    const [a, b] = [paramName(this.want[doc]), paramName(this.have[live])]
    if (a !== null && b !== null && a !== b) this.renamed.push({ doc, live, a, b })
  }

  done(): ParamMap {
    return new ParamMap(this.liveOf, this.docOf, this.renamed)
  }
}
