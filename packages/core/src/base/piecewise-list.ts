// A long list that is copied again and again while little of it changes in between. It is kept in pieces,
// and a copy shares those that are as they were: looking at all of a large Set takes too long.

const LONGEST = 500

/** A piece never changes: while one is the same array, it holds the same. */
export type Pieces<Value> = readonly (readonly Value[])[]

export const inPieces = <Value>(list: readonly Value[]): Pieces<Value> =>
  Array.from({ length: Math.ceil(list.length / LONGEST) }, (_, place) =>
    list.slice(place * LONGEST, (place + 1) * LONGEST),
  )

interface Stretch<Value> {
  /** With a gap where one went. */
  values: (Value | undefined)[]
  /** Null since something in it changed. */
  piece: readonly Value[] | null
}

/** Its values are in the order in which their ids came. */
export class PiecewiseList<Value extends object> {
  private readonly places = new Map<string, number>()
  private readonly stretches: Stretch<Value>[] = []
  private came = 0
  /** Null once all of it is in the list. */
  private source: Iterator<[string, Value]> | null

  /** `source` gives what there is, as it is when that is taken. */
  constructor(source: Iterable<[string, Value]> = []) {
    this.source = source[Symbol.iterator]()
  }

  /** Takes so many more values of the source; true when there are no others. */
  take(most = Infinity): boolean {
    for (let taken = 0; this.source && taken < most; taken++) {
      const { done, value } = this.source.next()
      if (done) this.source = null
      else this.place(...value)
    }
    return this.source === null
  }

  set(id: string, value: Value): void {
    // The source is yet to come to it.
    if (!this.source || this.places.has(id)) this.place(id, value)
  }

  private place(id: string, value: Value): void {
    const known = this.places.get(id)
    const place = known ?? this.came++
    if (known === undefined) this.places.set(id, place)
    this.put(place, value)
  }

  delete(id: string): void {
    const place = this.places.get(id)
    if (place === undefined) return
    this.places.delete(id)
    this.put(place, undefined)
  }

  pieces(): Pieces<Value> {
    this.take()
    for (const stretch of this.stretches) {
      stretch.piece ??= stretch.values.filter((value) => value !== undefined)
      if (stretch.piece.length === 0) stretch.values = []
    }
    return this.stretches.map(({ piece }) => piece!).filter(({ length }) => length > 0)
  }

  private put(place: number, value: Value | undefined): void {
    const stretch = (this.stretches[Math.floor(place / LONGEST)] ??= { values: [], piece: null })
    stretch.values[place % LONGEST] = value
    stretch.piece = null
  }
}
