// The app's add-ons to the Set: Players among the devices of its tracks, tracks that play files in the
// place of others, and devices that it keeps off. None of it is in the tree, and all of it outlives a
// lost connection.
import type { Which } from '../set/history.ts'
import type { By, Change } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import type { Message } from './client.ts'
import { given } from './commands/fields.ts'
import type { Result } from './commands/fields.ts'

export type PlayerKind = 'instrument' | 'effect' | 'tap' | 'dry'

/** Where a Player stands: on a track, behind one of its devices or at the top. */
export interface PlayerPlace {
  id: string
  kind: PlayerKind
  after?: string
  inner?: string
  /** The app's own name for the device before it. */
  key?: string
}

export interface Player extends PlayerPlace {
  link: number
}

const SHADOW = 'shadow'

const nameOf = ({ id, kind, after = '', inner = '' }: PlayerPlace): string =>
  (kind === 'instrument' ? [id, kind] : [id, kind, after, inner]).join(' ')

export class AddOns {
  readonly holds = new Set<string>()
  /** By track: the files that play in the place of its clips. */
  readonly shadows = new Map<string, Map<string, string>>()
  private placed: readonly Player[] = []
  /** Places from which a person took away what the app had put there. */
  private readonly declined = new Map<string, PlayerPlace | null>()
  private readonly set: OpenSet
  private readonly push: (message: Message) => void
  private readonly load: (players: readonly Player[]) => void

  /** `load` is told the Set's Players whenever they change. */
  constructor(set: OpenSet, push: AddOns['push'], load: AddOns['load']) {
    this.set = set
    this.push = push
    this.load = load
    this.players = set.savedPlayers
  }

  get players(): readonly Player[] {
    return this.placed
  }

  private set players(players: readonly Player[]) {
    this.load((this.placed = players))
  }

  putPlayer(asked: Player, retry: boolean): Result {
    if (this.declines(nameOf(asked), retry)) return { declined: true }
    const present = this.players.find((player) => nameOf(player) === nameOf(asked))
    const others = this.players.filter((player) => player !== present)
    let { link } = asked
    while (others.some((player) => player.link === link)) link++
    const player = { ...asked, link }
    this.players = [...others, player]
    if (!present) this.set.stepBeside('script', 'Insert Device', this.taking(player, 'undo'))
    return { link, made: !present }
  }

  /** By its link, or by its place. */
  removePlayer(place: PlayerPlace, link: number | undefined): void {
    this.players = this.players.filter((player) =>
      link === undefined ? nameOf(player) !== nameOf(place) : player.link !== link,
    )
  }

  dropTaps(): void {
    this.players = this.players.filter(({ kind }) => kind !== 'tap' && kind !== 'dry')
  }

  /** The app may put a Player there again. */
  clear({ id, kind, after, key }: PlayerPlace): void {
    for (const [name, place] of this.declined) {
      if (place?.id !== id || place.kind !== kind) continue
      if (place.after === after || (key !== undefined && place.key === key)) {
        this.declined.delete(name)
      }
    }
  }

  declinesShadow(track: string, retry: boolean): boolean {
    return this.declines(`${SHADOW} ${track}`, retry)
  }

  /** A person deletes a Player. */
  playerDeleted(link: number): void {
    for (const player of this.players) {
      if (player.link !== link) continue
      this.declined.set(nameOf(player), player)
      this.leave(player, 'removed')
      this.set.stepBeside('person', 'Delete Device', this.taking(player, 'redo'))
    }
  }

  /** A person deletes the track that plays files in the place of this one. */
  shadowDeleted(track: string): void {
    if (!this.shadows.delete(track)) return
    this.declined.set(`${SHADOW} ${track}`, null)
    this.push({ t: SHADOW, event: 'removed', id: track })
  }

  /** Players are copied with their track, and their links with them. */
  copied(copies: ReadonlyMap<string, string>): void {
    for (const { id, kind, after, inner, link } of this.players) {
      const track = copies.get(id)
      if (track === undefined) continue
      const behind = after && (copies.get(after) ?? after)
      const copy = { id: track, kind, link, ...given({ after: behind, inner }) }
      this.players = [...this.players, copy]
      this.pushEvent(copy, 'found')
    }
  }

  /** What stood on a track or behind a device goes with it, and an instrument replaces a Player. */
  note(changes: readonly Change[], by: By): void {
    for (const change of changes) {
      if (change.what === 'added' && change.object.props.kind === 'instrument') {
        const place = nameOf({ id: change.object.parent ?? '', kind: 'instrument' })
        const replaced = this.players.find((player) => nameOf(player) === place)
        if (replaced && by === 'person') this.leaveWith(change, replaced)
        else if (replaced) this.leave(replaced, 'gone')
      }
      // Flattening leaves a track no devices.
      if (change.what === 'set' && change.key === 'kind')
        for (const player of this.players)
          if (player.id === change.object.id) this.leaveWith(change, player)
      if (change.what !== 'removed') continue
      const { id } = change.object
      this.holds.delete(id)
      this.shadows.delete(id)
      for (const player of this.players) {
        if (player.id === id || player.after === id) this.leave(player, 'gone')
      }
    }
  }

  /** A track of the Set's own takes the place of one that only plays files. */
  makeRoom(tracks: number, most: number | null): void {
    for (const id of this.shadows.keys()) {
      if (most === null || tracks + this.shadows.size <= most) return
      this.shadows.delete(id)
      this.push({ t: SHADOW, event: 'room', id })
    }
  }

  private declines(name: string, retry: boolean): boolean {
    if (retry) this.declined.delete(name)
    return this.declined.has(name)
  }

  /** For an undo step: the Player goes in one direction of the history, and comes back in the other. */
  private taking(player: Player, goesAt: Which): (which: Which) => void {
    return (which) => {
      const present = this.players.find(({ link }) => link === player.link)
      if (which === goesAt) {
        if (present) this.leave(present, 'removed', which === 'undo')
      } else if (!present && this.set.tree.has(player.id)) {
        this.declined.delete(nameOf(player))
        this.players = [...this.players, player]
        this.pushEvent(player, 'found')
      }
    }
  }

  /** Live's Undo of the same step brings it back. */
  private leaveWith(change: Change, player: Player): void {
    this.leave(player, 'removed')
    const step = this.set.history.top('undo')
    if (!step?.changes.includes(change)) return
    const [others, taking] = [step.beside, this.taking(player, 'redo')]
    step.beside = (which) => {
      others?.(which)
      taking(which)
    }
  }

  private leave(player: Player, event: string, undone = false): void {
    this.players = this.players.filter((one) => one !== player)
    this.pushEvent(player, event, undone)
  }

  private pushEvent({ id, link, kind, after }: Player, event: string, undone = false): void {
    const where = after === undefined ? {} : { after }
    this.push({ t: 'player', event, id, link, kind, ...where, ...(undone && { undone }) })
  }
}
