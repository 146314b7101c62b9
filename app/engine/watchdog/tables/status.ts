// How the status tables are written: for each letter its families, separated by blanks. A family may
// hold alternatives in braces, as in a shell.

export const STATUS = {
  h: 'helper',
  d: 'display',
  a: 'api',
  c: 'content',
  v: 'view',
  i: 'internal',
  l: 'local',
} as const

export type Letter = keyof typeof STATUS
export type Status = (typeof STATUS)[Letter] | 'untracked'
export type Rows = Partial<Record<Letter, string>>
export type StatusTable = ReadonlyMap<string, Status>

/** A key carries it. What counts as content travels with the device's preset. */
export const KEYED: ReadonlySet<Status> = new Set(['helper', 'display', 'api'])
export const SYNCED: ReadonlySet<Status> = new Set([...KEYED, 'content'])
export const LEFT_OUT: ReadonlySet<Status> = new Set(['view', 'internal', 'local'])

function expand(pattern: string): string[] {
  const braces = /\{([^{}]*)\}/.exec(pattern)
  if (!braces) return [pattern]
  return braces[1]!.split(',').flatMap((choice) => expand(pattern.replace(braces[0], choice)))
}

export const setOf = (patterns: string): ReadonlySet<string> =>
  new Set(patterns.trim().split(/\s+/).flatMap(expand))

/** A later row wins over an earlier one. */
export function tableOf(rows: Rows | readonly Rows[]): StatusTable {
  const table = new Map<string, Status>()
  for (const row of [rows].flat()) {
    for (const [letter, families] of Object.entries(row)) {
      for (const family of setOf(families)) table.set(family, STATUS[letter as Letter])
    }
  }
  return table
}

export const tablesOf = (
  classes: Record<string, Rows | readonly Rows[]>,
): ReadonlyMap<string, StatusTable> =>
  new Map(Object.entries(classes).map(([cls, rows]) => [cls, tableOf(rows)]))

/** The families of `rows`, each below `parent`. */
export const under = (parent: string, rows: Rows): Rows =>
  Object.fromEntries(
    Object.entries(rows).map(([letter, families]) => [
      letter,
      families.replace(/\S+/g, (family) => `${parent}/${family}`),
    ]),
  )

export const MPE_SETTINGS = 'MpeSettings/{FirstNoteChannel,LastNoteChannel,ZoneType}'

export const routingDetails = (element: string): Rows =>
  under(`${element}/Routable`, {
    i: `{Lower,Upper}DisplayString MpePitchBendUsesTuning ${MPE_SETTINGS}`,
  })

export const routing = (element: string, target: 'h' | 'a' | 'l'): Rows => ({
  ...routingDetails(element),
  [target]: `${element}/Routable/Target`,
})
