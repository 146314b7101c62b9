// Automation that came, changed or went, in words.
import type { Doc, DocNode } from '../document/index.ts'
import { label, place } from './node-labels.ts'
import type { NoteVerb } from './line-list.ts'
import { automationName, envelopeName } from './target-labels.ts'

/** The Arrangement's time signature changes travel as a lane of the Main track. */
const TIME_SIGNATURES: Readonly<Record<NoteVerb, string>> = {
  added: 'added time signature changes to the Arrangement',
  edited: "changed the Arrangement's time signature changes",
  removed: "removed the Arrangement's time signature changes",
}

/**
 * Takes the owner from the final document, so a renamed track appears under its new name.
 */
export function automationLine(doc: Doc, node: DocNode, how: NoteVerb): string {
  const { target } = node.props
  // Tests the node type as well as the target, so an envelope with this same target still gets the
  // general wording below.
  if (node.type === 'lane' && target === 'mixer:TimeSignature') return TIME_SIGNATURES[how]
  const owner = place(node.parent === null ? null : doc.get(node.parent), doc)
  // The preposition follows the verb: "added … to", but "edited … of" and "removed … of", as in
  // "removed the Volume automation of track “Bass”".
  return `${how} ${automationName(doc, node)} ${how === 'added' ? 'to' : 'of'} ${owner}`
}

/** An envelope's own loop. */
export function envelopeLoopLine(
  doc: Doc,
  envelope: DocNode,
  value: unknown,
  prev: unknown,
): string {
  const clip = label(envelope.parent === null ? null : doc.get(envelope.parent), doc)
  const what = `${envelopeName(doc, envelope.props.target)} of ${clip}`
  if (value === null || value === undefined) return `linked the loop of ${what} to the clip again`
  // Going from null to [0, 4] reads "gave … a loop of its own"; from [0, 4] to [0, 8] it reads
  // "changed the loop of …".
  return Array.isArray(prev) ? `changed the loop of ${what}` : `gave ${what} a loop of its own`
}
