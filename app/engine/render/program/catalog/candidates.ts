// Which module files may hold a plug-in, the likeliest first: each scan costs a start of the program.
import { parse } from 'node:path'
import type { PluginFormat } from '../../chains/types.ts'
import { normName } from '../names.ts'

export interface WantedPlugin {
  format: PluginFormat
  /** VST3: eight hex digits. VST2: four characters, "?" for one that isn't known. */
  id: string
  name: string
}

/**
 * The lookbehind leaves at least two characters, so a name can't be stripped to nothing. `stemOf`
 * repeats the step because suffixes stack: "echovst3x64" becomes "echovst3", then "echo".
 */
const SUFFIX = /(?<=..)(?:x64|win64|64bit|vst3|vst2|vst)$/
const NOT_WHOLE_WORDS = 1000

function stemOf(file: string): string {
  let stem = normName(parse(file).name)
  while (SUFFIX.test(stem)) stem = stem.replace(SUFFIX, '')
  return stem
}

/**
 * Gives 3 for equal names, 2 when one of at least three characters lies inside the other, and 0 to
 * drop the file.
 */
function nameScore(file: string, name: string): number {
  const [stem, wanted] = [stemOf(file), normName(name)]
  if (!stem || !wanted) return 0
  if (stem === wanted) return 3
  const inside = (part: string, whole: string): boolean => part.length >= 3 && whole.includes(part)
  return inside(stem, wanted) || inside(wanted, stem) ? 2 : 0
}

function holdsAsWords(name: string, text: string): boolean {
  const words = name.toLowerCase().match(/[a-z0-9]+/g) ?? []
  // From each word on, words are joined until they are as long as `text`: "Big Echo 2" holds
  // "echo2" but not "cho2".
  return words.some((_, first) => {
    let run = ''
    for (let at = first; at < words.length && run.length < text.length; at++) run += words[at]
    return run === text
  })
}

/** Lower is better. */
function nameRank(file: string, name: string): number {
  const [stem, wanted] = [stemOf(file), normName(name)]
  const whole = holdsAsWords(parse(file).name, wanted) || holdsAsWords(name, stem)
  // For a wanted "echo", the stem "bigecho" of "Big Echo" ranks 3, while "echoes" ranks 1002
  // because no whole word matches.
  return (whole ? 0 : NOT_WHOLE_WORDS) + Math.abs(stem.length - wanted.length)
}

export const rankCandidates = (files: readonly string[], name: string): string[] =>
  files
    .flatMap((file) => {
      const score = nameScore(file, name)
      return score > 0 ? { file, score, rank: nameRank(file, name) } : []
    })
    .sort((a, b) => b.score - a.score || a.rank - b.rank || a.file.localeCompare(b.file))
    .map(({ file }) => file)

export function matches(scanned: WantedPlugin, wanted: WantedPlugin): boolean {
  if (scanned.format !== wanted.format) return false
  if (scanned.id === wanted.id) return true
  // VST3 ids must be equal. A VST2 id with unknown characters, such as "Ab?d" against "Abcd", fits
  // only if the names agree too.
  if (wanted.format === 'vst3' || scanned.id.length !== wanted.id.length) return false
  const mayBeEqual = wanted.id
    .split('')
    .every((letter, at) => letter === '?' || [letter, '?'].includes(scanned.id[at]!))
  return mayBeEqual && normName(scanned.name) === normName(wanted.name)
}
