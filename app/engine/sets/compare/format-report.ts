// The comparison of two Sets in English lines.
import type { ElementKind, ElementReport, SetCompareReport, SetDifference } from './types.ts'

const KIND_NAMES: Record<ElementKind, string> = {
  set: 'the Set',
  track: 'track',
  return: 'return',
  main: 'the Main track',
  scene: 'scene',
  order: 'the order of the tracks',
}
const NAMED_KINDS: ReadonlySet<ElementKind> = new Set(['track', 'return', 'scene'])

/** The longest value that is shown whole. */
const SHOWN = 60
const SHOWN_BEFORE_DIFFERENCE = 12

export function formatReport(report: SetCompareReport): string[] {
  const { elements } = report
  const idLines = elements
    .filter(({ hereKey, state }) => hereKey !== undefined && state === 'equal')
    .map((entry) => `  ${titleOf(entry)}: the same${otherId(entry)}`)
  const withIdLines = (heading: string): string[] =>
    idLines.length > 0 ? [heading, ...idLines] : []

  if (report.equal) {
    const kinds = idLines.length === 1 ? 'track or return' : 'tracks or returns'
    return [
      `The Sets are the same: every element ${scopeOf(report)}.`,
      ...withIdLines(`Only their Vantoro IDs differ, of ${idLines.length} ${kinds}:`),
    ]
  }
  const different = elements.filter(({ state }) => state !== 'equal')
  return [
    `The Sets differ in ${different.length} of ${elements.length} elements ${scopeOf(report)}:`,
    ...different.flatMap(entryLines),
    ...withIdLines('The same, only under other Vantoro IDs:'),
  ]
}

function scopeOf({ elements, buildsDiffer, here, there }: SetCompareReport): string {
  const count = (kind: ElementKind): number => elements.filter((one) => one.kind === kind).length
  const sizes = `(${count('track')} tracks, ${count('return')} returns, the Main track, ${count('scene')} scenes, the Set's own settings, the order)`
  if (!buildsDiffer) return sizes
  return `${sizes} (saved by ${here.creator ?? '?'} here and ${there.creator ?? '?'} there: what only one of them saves is not counted)`
}

const titleOf = ({ kind, name }: ElementReport): string =>
  NAMED_KINDS.has(kind) ? `${KIND_NAMES[kind]} "${name}"` : KIND_NAMES[kind]

function otherId({ key, hereKey }: ElementReport): string {
  if (hereKey === undefined) return ''
  const idOf = (text: string): string => text.slice(text.indexOf(':') + 1)
  return ` (Vantoro ID ${idOf(hereKey)} here, ${idOf(key)} there)`
}

function entryLines(entry: ElementReport): string[] {
  const { state, total, todo, diffs } = entry
  const what = `  ${titleOf(entry)}${otherId(entry)}`
  if (state === 'only-here') return [`${what}: only in this computer's Set`]
  if (state === 'only-there') return [`${what}: only in the collaborator's Set`]
  const unshared = todo > 0 ? ` (${todo} of them not shared yet: no writer has them)` : ''
  return [
    `${what}: ${total} ${total === 1 ? 'difference' : 'differences'}${unshared}`,
    ...diffs.map(differenceLine),
    ...(total > diffs.length ? [`    ... and ${total - diffs.length} more`] : []),
  ]
}

function differenceLine({ place, here, there, todo }: SetDifference): string {
  const mark = todo ? ' [not shared yet]' : ''
  return `    ${place}: here ${shown(here, there)}, there ${shown(there, here)}${mark}`
}

/** A long value is cut around its first difference from the other. */
function shown(value: string | null, other: string | null): string {
  if (value === null) return '(none)'
  if (value.length <= SHOWN) return value
  let at = 0
  while (at < value.length && value[at] === other?.[at]) at++
  const start = Math.max(0, at - SHOWN_BEFORE_DIFFERENCE)
  const excerpt = `${start > 0 ? '...' : ''}${value.slice(start, start + SHOWN)}...`
  const from = other === null ? '' : `, differs from character ${at + 1}`
  return `${excerpt} (${value.length} characters${from})`
}
