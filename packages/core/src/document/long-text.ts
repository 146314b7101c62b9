// The canonical text of many props, kept in pieces: when a device's knob turns, one piece is
// serialised again and hashing continues from there.
import { canonicalJson, hashText } from '../base/index.ts'
import type { Hash64 } from '../base/index.ts'
import type { Props } from './types.ts'

const PIECE_LENGTH = 96

interface Piece {
  keys: string[]
  /** Null when one of its values has changed. */
  text: string | null
  /** The hash of everything up to its end. */
  hash: Hash64 | null
}

export class LongText {
  private pieces: Piece[] = []
  /** The hash of the text before the props. */
  private start: Hash64 | null = null

  /** A key that is there gets another value. */
  changeValue(key: string): void {
    const piece = this.pieces.findLast(({ keys }) => keys[0]! <= key)
    if (piece) piece.text = null
  }

  /** A key comes or goes. */
  changeKeys(): void {
    this.pieces = []
  }

  /** Continues the hash from `start` over the props in canonical JSON. */
  hash(props: Props, start: Hash64): Hash64 {
    if (this.pieces.length === 0) this.pieces = cut(props)
    let isSame = start === this.start
    this.start = start
    let hash = start
    for (const piece of this.pieces) {
      if (piece.text === null) {
        const opening = piece === this.pieces[0] ? '{' : ','
        piece.text = opening + piece.keys.map((key) => member(props, key)).join(',')
        isSame = false
      }
      if (!isSame || !piece.hash) piece.hash = hashText(piece.text, hash)
      hash = piece.hash
    }
    return hashText(this.pieces.length > 0 ? '}' : '{}', hash)
  }
}

const member = (props: Props, key: string): string =>
  `${JSON.stringify(key)}:${canonicalJson(props[key])}`

function cut(props: Props): Piece[] {
  const pieces: Piece[] = []
  let room = 0
  for (const key of Object.keys(props).toSorted()) {
    const text = member(props, key)
    // A long member, such as a device's list of parameters, isn't serialised again for a neighbour.
    if (room <= 0 || text.length > PIECE_LENGTH) {
      const opening = pieces.length === 0 ? '{' : ','
      pieces.push({ keys: [key], text: opening + text, hash: null })
      room = PIECE_LENGTH
    } else {
      const piece = pieces.at(-1)!
      piece.keys.push(key)
      piece.text += `,${text}`
    }
    room -= text.length
  }
  return pieces
}
