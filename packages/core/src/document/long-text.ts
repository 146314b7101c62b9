// The text that is hashed of a node with very many keys, kept in pieces: when a knob of a device with
// 500 parameters turns, one piece is written anew and hashing goes on from there.
import { canonicalJson, hashText } from '../base/index.ts'
import type { Hash64 } from '../base/index.ts'
import { textProps } from './checksum.ts'
import type { DocNode, Props } from './types.ts'

const PIECE_LENGTH = 1024

interface Piece {
  keys: string[]
  /** Null when one of its values has changed. */
  text: string | null
  /** The hash of everything up to its end. */
  hash: Hash64 | null
}

export class LongText {
  private pieces: Piece[] = []

  /** One of the node's keys has another value. */
  changeValue(key: string): void {
    const piece = this.pieces.findLast(({ keys }) => keys[0]! <= key)
    if (piece) piece.text = null
  }

  /** Something else has changed: the node's place, or which keys it has. */
  forget(): void {
    this.pieces = []
  }

  hash(node: DocNode): Hash64 {
    const props = textProps(node)
    if (this.pieces.length === 0) this.pieces = cut(props)
    const place = canonicalJson([node.id, node.type, node.parent, node.order])
    let before = hashText(`${place.slice(0, -1)},{`)
    let isSame = true
    for (const piece of this.pieces) {
      if (piece.text === null) {
        const comma = piece === this.pieces[0] ? '' : ','
        piece.text = comma + piece.keys.map((key) => member(props, key)).join(',')
        isSame = false
      }
      if (!isSame || !piece.hash) piece.hash = hashText(piece.text, before)
      before = piece.hash
    }
    return hashText('}]', before)
  }
}

const member = (props: Props, key: string): string =>
  `${JSON.stringify(key)}:${canonicalJson(props[key])}`

function cut(props: Props): Piece[] {
  const pieces: Piece[] = []
  let room = 0
  for (const key of Object.keys(props).toSorted()) {
    if (room <= 0) {
      pieces.push({ keys: [], text: null, hash: null })
      room = PIECE_LENGTH
    }
    pieces.at(-1)!.keys.push(key)
    room -= member(props, key).length
  }
  return pieces
}
