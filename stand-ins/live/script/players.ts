// The Players that the app has put on tracks. They play renders and record sound; neither is heard here.
import type { Result } from './commands/fields.ts'

export type PlayerKind = 'instrument' | 'effect' | 'tap' | 'dry'

export interface Player {
  id: string
  kind: PlayerKind
  after?: string
  link: number
}

export class Players {
  private players: Player[] = []

  /**
   * Hands out the array itself: a later put shows in it, but remove and dropTaps build a new one.
   */
  list(): Player[] {
    return this.players
  }

  /**
   * A Player with the same id, kind and after is kept and only gets the new link, with made false.
   */
  put(player: Player): Result {
    const present = this.find(player)
    if (present) present.link = player.link
    else this.players.push(player)
    return { link: player.link, made: !present }
  }

  /**
   * A given link decides alone and place is ignored. If nothing matches, the list keeps its
   * entries.
   */
  remove(place: Omit<Player, 'link'>, link?: number): void {
    const gone =
      link === undefined ? this.find(place) : this.players.find((one) => one.link === link)
    this.players = this.players.filter((one) => one !== gone)
  }

  dropTaps(): void {
    this.players = this.players.filter(({ kind }) => kind !== 'tap' && kind !== 'dry')
  }

  private find({ id, kind, after }: Omit<Player, 'link'>): Player | undefined {
    return this.players.find((one) => one.id === id && one.kind === kind && one.after === after)
  }
}
