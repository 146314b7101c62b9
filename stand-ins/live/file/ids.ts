// Files number their objects; the ids by which the script knows them last only as long as a Set is open.
import { type NewId, deriveId } from '@vantoro/core'
import type { Rename } from '../set/references.ts'

const MARK = '#'

export class Numbers {
  private readonly numbers = new Map<string, number>()
  private next = 1

  of(id: string): number {
    let number = this.numbers.get(id)
    if (number === undefined) this.numbers.set(id, (number = this.next++))
    return number
  }

  readonly mark: Rename = (id) => MARK + String(this.of(id))
}

export class Ids {
  private readonly ids = new Map<string, string>()
  private readonly change: boolean
  private readonly newId: NewId

  /** `change`: the same file gives other ids at every opening. */
  constructor(change: boolean, newId: NewId) {
    this.newId = newId
    this.change = change
  }

  know(number: string | null, id: string): void {
    if (number !== null) this.ids.set(number, id)
  }

  of(number: string | null): string {
    if (number === null) return this.newId(12)
    let id = this.ids.get(number)
    if (id === undefined) {
      id = this.change ? this.newId(12) : deriveId('live', number)
      this.ids.set(number, id)
    }
    return id
  }

  readonly unmark: Rename = (text) =>
    text.startsWith(MARK) ? this.of(text.slice(MARK.length)) : text
}
