// The lines of one summary while they are made: several changes of one thing fold into one line, and
// the same words about several things are said once.

export interface NoteCount {
  verb: NoteVerb
  ids: string[]
  /** The clip's label. */
  where: string
}
export type NoteVerb = 'added' | 'edited' | 'removed'

/** One line about what someone changed: "renamed track “Bass” to “Lead”". */
export interface ChangeLine {
  text: string
  /** A later change with the same key replaces the line's text. */
  key: string
  /** What the line is about, for grouping lines: the key, except on note lines. */
  subject: string
  node?: string
  /** Other nodes of which the very same was to be said. */
  also?: string[]
  /** The changes created the line's node, so no later line may replace its text. */
  made?: true
  notes?: NoteCount
}

/** The text with "#" for every number, so that lines that differ only in numbers share a key. */
export const gistOf = (text: string): string => text.replace(/-?\d+(?:[.,]\d+)?/g, '#')

export class LineList {
  private readonly byKey = new Map<string, ChangeLine>()
  private readonly byText = new Map<string, Set<ChangeLine>>()
  /** The nodes of each line's `also`: a list of thousands is too long to search. */
  private readonly others = new Map<ChangeLine, Set<string>>()

  has(key: string): boolean {
    return this.byKey.has(key)
  }

  /** Adds or folds a line and returns it, or null where nothing is new to say. */
  add(text: string | null, node: string, key?: string): ChangeLine | null {
    if (!text) return null
    const foldKey = key ?? `${node}|${gistOf(text)}`
    const folded = this.byKey.get(foldKey)
    if (folded) {
      this.reword(folded, text)
      return folded
    }
    const same = this.byText.get(text)?.values().next().value
    if (same) {
      if (key !== undefined) return null
      this.join(same, node)
      return same
    }
    const line: ChangeLine = { text, key: foldKey, subject: foldKey, node }
    this.byKey.set(foldKey, line)
    this.remember(line)
    return line
  }

  all(): ChangeLine[] {
    for (const [line, nodes] of this.others) line.also = [...nodes]
    return [...this.byKey.values()]
  }

  private reword(line: ChangeLine, text: string): void {
    if (line.text === text) return
    this.byText.get(line.text)?.delete(line)
    line.text = text
    this.remember(line)
  }

  private remember(line: ChangeLine): void {
    const same = this.byText.get(line.text)
    if (same) same.add(line)
    else this.byText.set(line.text, new Set([line]))
  }

  private join(line: ChangeLine, node: string): void {
    if (node === line.node) return
    const nodes = this.others.get(line)
    if (nodes) nodes.add(node)
    else this.others.set(line, new Set([node]))
  }
}
