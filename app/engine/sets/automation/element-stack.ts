// The open elements of a scan, and the paths that name them. A path must name the same knob in every
// collaborator's file. Few of a Set's millions of elements need one, so it is worked out on demand.
import { attr } from '../../live/index.ts'

interface Frame {
  name: string
  attrs: string
  /** Where its own name stands in the stack's `names`; those of its children follow. */
  at: number
  /** How often each name stands among the first `counted` children. */
  counts: Map<string, number> | null
  counted: number
  path: string | null
}

/** Their children are devices and rack chains. */
const ORDERED_LISTS: ReadonlySet<string> = new Set(['Devices', 'Branches'])

/**
 * These have an `Id` that Live counts up as they come and go, so it differs between two files of one
 * song: the sends of a real Set are 0, 5, 4, 3. Their position stands in its place.
 */
const POSITION_FOR_ID = /^(?:TrackSendHolder|ReturnBranch|AudioBranchSendInfo|MxD\w+Parameter)$/

export class ElementStack {
  private readonly frames: Frame[] = []
  /** Up to `used`: the open elements and their earlier siblings. A list for each element costs too much. */
  private readonly names: string[] = []
  private used = 0

  get length(): number {
    return this.frames.length
  }

  push(name: string, attrs: string): void {
    const at = this.used++
    this.names[at] = name
    this.frames.push({ name, attrs, at, counts: null, counted: 0, path: null })
  }

  pop(): void {
    const frame = this.frames.pop()
    if (frame) this.used = frame.at + 1
  }

  /** The name of the innermost element's parent (1), grandparent (2) and so on; 0 is its own. */
  ancestor(up: number): string | undefined {
    return this.frames[this.frames.length - 1 - up]?.name
  }

  /** The segments strictly between the element at `depth` and the innermost one. */
  pathBelow(depth: number): string {
    const last = this.frames.length - 2
    let at = last
    while (at > depth && this.frames[at]!.path === null) at--
    let path = at > depth ? this.frames[at]!.path! : ''
    while (++at <= last) {
      const frame = this.frames[at]!
      const segment = segmentOf(frame, this.frames[at - 1]!, this.names)
      frame.path = path = path === '' ? segment : `${path}/${segment}`
    }
    return path
  }
}

/** `frame` is the last child of `parent`. */
function segmentOf({ name, attrs, at }: Frame, parent: Frame, names: readonly string[]): string {
  const first = parent.at + 1
  const position = at - first
  const counts = (parent.counts ??= new Map<string, number>())
  while (parent.counted < position) {
    const sibling = names[first + parent.counted++]!
    counts.set(sibling, (counts.get(sibling) ?? 0) + 1)
  }
  const namesakes = counts.get(name) ?? 0
  if (ORDERED_LISTS.has(parent.name)) return `${name}@${namesakes}`
  const id = attr(attrs, 'Id')
  if (id !== null) return `${name}#${POSITION_FOR_ID.test(name) ? position : id}`
  return namesakes > 0 ? `${name}[${namesakes}]` : name
}
