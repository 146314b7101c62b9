// What a list of changes did, in a few English lines without a subject, so that a person's name can
// stand before them: for the activity list, notices and the labels of undo steps.
import { textOf } from '../base/index.ts'
import { hasPoints, sendReturn } from '../document/index.ts'
import type { Doc, DocChange, DocNode } from '../document/index.ts'
import type { NodeType } from '../schema/index.ts'
import { automationLine, envelopeLoopLine } from './automation-lines.ts'
import { LineList } from './line-list.ts'
import type { ChangeLine } from './line-list.ts'
import { label, place, quoted } from './node-labels.ts'
import { NoteTallies } from './note-tallies.ts'
import { entry, phrase } from './phrases.ts'
import { isReported, setLine } from './property-lines.ts'
import { findTakeLaneMoves, takeLaneMoveLine } from './take-lane-moves.ts'
import type { TakeLaneMoves } from './take-lane-moves.ts'
import { targetOwner } from './target-labels.ts'
import { reportedChanges } from './unreported.ts'

/**
 * Narrows the union to one kind of change, so that `set` can read `key`, `value` and `prev`
 * without checks.
 */
type Change<K extends DocChange['kind']> = Extract<DocChange, { kind: K }>

/** `name` is "" for a node without one; `where` is the place of its parent. */
type NodeLine = (told: { doc: Doc; node: DocNode; name: string; where: string }) => string

const TRACK_KINDS: Readonly<Record<string, string>> = { midi: 'MIDI track', audio: 'audio track' }

const CREATED: Readonly<Partial<Record<NodeType, NodeLine>>> = {
  // A kind that the table lacks counts as a group track.
  track: ({ node, name }) =>
    phrase('added', entry(TRACK_KINDS, node.props.kind) ?? 'group track', name),
  return: ({ name }) => phrase('added return track', name),
  scene: ({ name }) => phrase('added scene', name),
  // A clip with a string in `take` lies in a take lane and is told with the name of that lane;
  // otherwise only its parent is named.
  clip: ({ doc, node, name, where }) =>
    typeof node.props.take === 'string'
      ? phrase(
          'created clip',
          name,
          'in take lane',
          quoted(doc.get(node.props.take), ''),
          `of ${where}`,
        )
      : phrase('created clip', name, `on ${where}`),
  device: ({ node, where }) => `added ${label(node)} to ${where}`,
  locator: ({ name }) => phrase('added locator', name),
  groove: ({ name }) => phrase('added the groove', name, 'to the Groove Pool'),
  take: ({ name, where }) => phrase('added take lane', name, `to ${where}`),
  conflict: ({ node }) => `has an offline edit to review: ${textOf(node.props.what)}`,
}

/**
 * Types without an entry here give an empty text in `nodeLine`.
 */
const DELETED: Readonly<Partial<Record<NodeType, NodeLine>>> = {
  track: ({ name }) => phrase('deleted track', name),
  return: ({ name }) => phrase('deleted return track', name),
  scene: ({ name }) => phrase('deleted scene', name),
  // An unnamed clip is told by its place instead, as in "deleted clip on track “Bass”".
  clip: ({ name, where }) => phrase('deleted clip', name || `on ${where}`),
  device: ({ name }) => phrase('deleted device', name),
  locator: ({ name }) => phrase('removed locator', name),
  groove: ({ name }) => phrase('took the groove', name, 'out of the Groove Pool'),
  take: ({ name, where }) => phrase('deleted take lane', name, `of ${where}`),
}

/** What someone decided about a conflict, by the record's status. */
const RESOLUTIONS: Readonly<Record<string, string>> = {
  mine: 'kept the offline version of',
  theirs: "kept the session's version of",
  both: 'kept both versions of',
  open: 'reopened the conflict on',
}

const isAutomation = (node: DocNode): boolean => hasPoints(node.type)

/** `doc` is the document after the changes, which are in the order in which they were applied. */
export function summarizeChanges(doc: Doc, changes: readonly DocChange[]): ChangeLine[] {
  // Take lane moves have to be found in the whole list beforehand, because `Summary` sees one
  // change at a time and must know at a creation that it is part of a move.
  const summary = new Summary(doc, findTakeLaneMoves(changes))
  for (const change of reportedChanges(doc, changes)) summary.tell(change)
  return summary.lines()
}

/** At most `limit` lines, and how many more there are. */
export function limitLines(lines: readonly string[], limit: number): string[] {
  const rest = lines.length - limit
  // Gives a new array here too, so the caller never gets its own list back.
  if (rest <= 0) return [...lines]
  return [...lines.slice(0, limit), `and ${rest} more ${rest === 1 ? 'change' : 'changes'}`]
}

/**
 * The limit leaves out the closing remark: with the default of 3, five lines become three and "and
 * 2 more changes".
 */
export function describeChanges(doc: Doc, changes: readonly DocChange[], limit = 3): string[] {
  const texts = summarizeChanges(doc, changes).map((line) => line.text)
  return limitLines(texts, limit)
}

/**
 * Folds one list of changes into lines. Changes must be told in the order they were applied, since
 * what is left out depends on the deletions and additions told before. One instance serves one
 * list.
 */
class Summary {
  private readonly doc: Doc
  private readonly moves: TakeLaneMoves
  private readonly list = new LineList()
  private readonly notes = new NoteTallies()
  /** Everything but notes that the changes deleted so far. */
  private readonly deleted = new Set<unknown>()
  /**
   * Fold keys by node and property, so that thousands of changes of one knob work out the wording
   * for the key just once.
   */
  private readonly abouts = new Map<string, string>()

  constructor(doc: Doc, moves: TakeLaneMoves) {
    this.doc = doc
    this.moves = moves
  }

  /**
   * Notes come after the other lines wherever they stood among the changes, because their tallies
   * are put into words only at the end, against the final document.
   */
  lines(): ChangeLine[] {
    return [...this.list.all(), ...this.notes.lines(this.doc)]
  }

  tell(change: DocChange): void {
    switch (change.kind) {
      case 'create':
        return this.create(change.node)
      case 'delete':
        return this.remove(change.node)
      case 'set':
        return this.set(change)
      case 'move':
        return this.move(change.id)
      case 'splice': {
        // A node that is gone by the end is not found here, and its splices are passed over.
        const node = this.doc.get(change.id)
        if (node && isAutomation(node)) this.editAutomation(node)
      }
    }
  }

  private create(node: DocNode): void {
    const { doc, list, moves } = this
    // What came along with a clip's move into a take lane.
    if (moves.lanes.has(node.id) || (node.parent !== null && moves.copies.has(node.parent))) return
    // `copies` leads from the new clip's id to the clip it was made from, so the creation is told
    // as a move.
    const original = moves.copies.get(node.id)
    if (original) {
      list.add(takeLaneMoveLine(doc, original, node), node.id)
    } else if (node.type === 'note') {
      this.notes.add(node.id, node.parent)
    } else {
      // Automation is filed under "auto:" and its id. `editAutomation` looks for that key, which
      // keeps later edits of a new lane from turning "added" into "edited".
      const line = isAutomation(node)
        ? list.add(automationLine(doc, node, 'added'), node.id, `auto:${node.id}`)
        : list.add(this.nodeLine(CREATED, node), node.id)
      if (line && node.type !== 'conflict') line.made = true
    }
  }

  private remove(node: DocNode): void {
    const { doc, deleted, list } = this
    if (node.type === 'note') {
      // Notes that went with their clip are not counted. This relies on the clip's deletion being
      // told before those of its notes.
      if (!deleted.has(node.parent)) this.notes.remove(node.id, node.parent)
      return
    }
    // Has to come before the returns below. When a take lane is deleted, its clip gets no line but
    // is recorded here, so the clip's notes are recognized as part of the cascade too. The same
    // goes for the original of a moved clip.
    deleted.add(node.id)
    if (this.moves.originals.has(node.id)) return
    // A cascade lists the cause before what went with it: one line tells them all.
    if (deleted.has(node.parent) || (node.type === 'clip' && deleted.has(node.props.take))) return
    // Automation also goes when the device or return it controls is deleted, even though its
    // parent is still there; `targetOwner` finds that cause.
    if (!isAutomation(node)) {
      list.add(this.nodeLine(DELETED, node), node.id)
    } else if (!deleted.has(targetOwner(node.props.target))) {
      list.add(automationLine(doc, node, 'removed'), node.id, `-${node.id}`)
    }
  }

  private set(change: Change<'set'>): void {
    const { doc, list } = this
    const { id, key, value, prev } = change
    const node = doc.get(id)
    // `doc` is the final state, so a node that was changed and later deleted is missing here; its
    // deletion tells enough.
    if (!node) return
    if (node.type === 'note') {
      this.notes.edit(id, node.parent)
    } else if (isReported(node.type)) {
      // Deleting a return also changes the send properties of tracks, which need no line beside
      // "deleted return track".
      if (this.deleted.has(sendReturn(key))) return
      list.add(setLine(doc, node, change), id, this.about(node, key))
    } else if (node.type === 'envelope' && key === 'loop') {
      // Tested before the general automation case, which would word a new loop as an edit of the
      // points.
      list.add(envelopeLoopLine(doc, node, value, prev), id, `loop:${id}`)
    } else if (isAutomation(node)) {
      this.editAutomation(node)
    } else if (node.type === 'conflict' && key === 'status') {
      // A status without an entry in the table gives no line.
      const decision = entry(RESOLUTIONS, value)
      if (decision) list.add(`${decision} ${textOf(node.props.what) || 'an item'}`, id)
    }
  }

  /** The fold key of all changes that give the same line once their values are left out. */
  private about(node: DocNode, key: string): string {
    const property = `${node.id}|${key}`
    let about = this.abouts.get(property)
    if (about === undefined) {
      // With null for both values, the wording depends on the node and the key alone. Keys that
      // lead to the same wording get the same fold key, such as "t001|recolored a track", and so
      // end up in one line. Without a wording, the property stands for itself.
      const line = setLine(this.doc, node, { key, value: null, prev: null })
      about = line ? `${node.id}|${line}` : property
      this.abouts.set(property, about)
    }
    return about
  }

  private move(id: string): void {
    const node = this.doc.get(id)
    // A moved note counts as an edited one in its clip's tally, so dragging many notes makes no
    // line for each.
    if (node?.type === 'note') this.notes.edit(id, node.parent)
    else this.list.add(`moved ${place(node, this.doc)}`, id)
  }

  private editAutomation(node: DocNode): void {
    const key = `auto:${node.id}`
    // An added envelope stays "added", and thousands of splices need no words.
    if (!this.list.has(key)) this.list.add(automationLine(this.doc, node, 'edited'), node.id, key)
  }

  private nodeLine(lines: Readonly<Partial<Record<NodeType, NodeLine>>>, node: DocNode): string {
    const { doc } = this
    const where = place(node.parent === null ? null : doc.get(node.parent))
    return lines[node.type]?.({ doc, node, name: quoted(node, ''), where }) ?? ''
  }
}
