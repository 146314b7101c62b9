// The Live programs on this computer that a session could be opened in, and what they are called.
import { existsSync } from 'node:fs'
import { LEGACY_LIVE_MAJOR, liveMajorOf } from '@vantoro/core'
import type { LiveEdition as Product, SessionKind } from '@vantoro/core'
import { samePath } from '../live/index.ts'
import type { Computer, KnownLive, LiveEdition } from '../live/index.ts'
import { KINDS, editionKind, kindLabel, productLabel } from './editions.ts'
import { LIVE_MAJORS } from './live-refusals.ts'

export interface LiveProgram {
  program: string
  major: number
  product: Product | null
  version?: string
  /** The app has seen it run; else it was only found in a standard place. */
  seen?: boolean
}

/** What a session needs of a Live. */
export interface LiveNeed {
  major?: number | undefined
  kind?: SessionKind | undefined
}

/** The Live that runs, or ran last. */
export interface ReferenceLive {
  version: string | null
  edition: LiveEdition | null
  program?: string | undefined
}

const EDITION_WORDS: readonly [word: RegExp, product: Product][] = [
  [/\blite\b/i, 'lite'],
  [/\bintro\b/i, 'intro'],
  [/\bstandard\b/i, 'standard'],
  [/\bsuite\b/i, 'suite'],
  [/\btrial\b/i, 'suite'],
]

/** From the name of a folder, a program or an application. */
export function liveOfName(name: string): Pick<LiveProgram, 'major' | 'product'> | undefined {
  const major = /\bLive (\d{1,3})(?:\.\d+)*\b/i.exec(name)?.[1]
  if (major === undefined) return undefined
  const product = EDITION_WORDS.find(([word]) => word.test(name))?.[1]
  return { major: Number(major), product: product ?? null }
}

function programName(path: string): string {
  const steps = path.split(/[\\/]/)
  return steps.findLast((step) => /\.(?:exe|app)$/i.test(step)) ?? steps.at(-1) ?? path
}

/** The known Lives that still exist, then the others in the standard places. */
export function installedLives(
  known: readonly KnownLive[],
  standard: readonly LiveProgram[],
  { platform }: Pick<Computer, 'platform'>,
): LiveProgram[] {
  const lives: LiveProgram[] = []
  const among = (list: readonly LiveProgram[], program: string): LiveProgram | undefined =>
    list.find((live) => samePath(live.program, program, platform))
  const add = (live: LiveProgram): void => {
    if (LIVE_MAJORS.includes(live.major) && !among(lives, live.program)) lives.push(live)
  }
  for (const { program, version, edition } of known) {
    const [named, found] = [liveOfName(programName(program)), among(standard, program)]
    const major = liveMajorOf(version) ?? named?.major ?? found?.major
    if (major === undefined || !existsSync(program)) continue
    const product = edition?.product ?? named?.product ?? found?.product ?? null
    add({ program, major, product, ...(version && { version }), seen: true })
  }
  for (const live of standard) add({ ...live, seen: false })
  return lives
}

export const fittingLive = (
  lives: readonly LiveProgram[],
  need: LiveNeed,
  except: string | undefined,
): LiveProgram | undefined =>
  lives.find(
    ({ program, major, product }) =>
      program !== except &&
      (need.major === undefined || major === need.major) &&
      (need.kind === undefined || (product !== null && KINDS[product] === need.kind)),
  )

const withMajorIn = (label: string, major: number): string =>
  label.replace(/^Live /, `Live ${major} `)

export function liveLabel(
  { major, product }: Pick<LiveProgram, 'major' | 'product'>,
  withMajor: boolean,
): string {
  if (!product) return `Live ${major}`
  return withMajor ? withMajorIn(productLabel(product), major) : productLabel(product)
}

export function majorDiffers(need: LiveNeed, reference: ReferenceLive): boolean {
  const major = liveMajorOf(reference.version)
  return need.major !== undefined && major !== null && major !== need.major
}

/** The Live that a session is for, said by what sets it apart from the reference. */
export function sessionForLabel(need: LiveNeed, reference: ReferenceLive): string {
  const major = need.major ?? LIVE_MAJORS[0] ?? LEGACY_LIVE_MAJOR
  const kind = editionKind(reference.edition)
  if (!need.kind || !kind || kind === need.kind) return `Live ${major}`
  const label = kindLabel(need.kind)
  return majorDiffers(need, reference) ? withMajorIn(label, major) : label
}
