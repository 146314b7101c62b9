// A whole session in one process: real sync clients and a real room, on a simulated clock, over a
// network that does what the seed says.
//
//   const { ann, ben, relay, clock } = world({ seed: 8812 })
//   ann.cut()
//   ann.submit([set('t001', { name: 'Lead' })])
//   clock.run('30 s'); ann.join(); clock.run('5 s')
//   assertSame(ann, ben, relay)
import { deepEqual, equal } from 'node:assert/strict'
import type { Doc, DocNode, DocOp, Props, SetOp } from '@vantoro/core'
import { ManualClock, seededRandom } from '@vantoro/core/testing'
import type { SeededRandom } from '@vantoro/core/testing'
import { Peer } from './peer.ts'
import type { PeerOptions } from './peer.ts'
import { WorldRelay } from './relay.ts'
import type { RelayOptions } from './relay.ts'

export interface WorldOptions<Names extends string> {
  seed?: number
  /** Who is there; Ann and Ben unless said otherwise. */
  people?: readonly Names[]
  /** For everyone. */
  peer?: PeerOptions
  relay?: RelayOptions
  /** What the session holds before anyone joins. */
  song?: DocOp[]
}

export interface World {
  clock: ManualClock
  random: SeededRandom
  relay: WorldRelay
  peers: Peer[]
  /** Someone who joins later: `connect` them. */
  add: (name: string, options?: PeerOptions) => Peer
  /** Lets time pass until everyone is in the session with nothing unsent; an hour at most. */
  settle: () => void
  close: () => void
}

/** A track with a clip, and a scene: `t001`, `c001`, `s001`. */
export const SMALL_SONG: DocOp[] = [
  {
    op: 'create',
    id: 's001',
    type: 'scene',
    parent: 'song',
    order: 'a0',
    props: { name: 'Intro' },
  },
  {
    op: 'create',
    id: 't001',
    type: 'track',
    parent: 'song',
    order: 'a0',
    props: { kind: 'midi', name: 'Keys' },
  },
  {
    op: 'create',
    id: 'c001',
    type: 'clip',
    parent: 't001',
    props: { view: 'session', kind: 'midi', scene: 's001', length: 4, name: 'Chords' },
  },
]

export function world<const Names extends string = 'ann' | 'ben'>(
  options: WorldOptions<Names> = {},
): World & Record<Names, Peer> {
  const clock = new ManualClock()
  const random = seededRandom(options.seed ?? 1)
  const relay = new WorldRelay(clock, options.relay ?? {})
  const peers: Peer[] = []
  const add = (name: string, own: PeerOptions = {}): Peer => {
    const peer = new Peer(name, clock, random, relay, { ...options.peer, ...own })
    peers.push(peer)
    return peer
  }
  const names = options.people ?? (['ann', 'ben'] as unknown as readonly Names[])
  const people = Object.fromEntries(names.map((name) => [name, add(name)]))
  for (const peer of peers) peer.connect()
  clock.run('1 s')
  const first = peers[0]
  if (first && first.role !== 'viewer') {
    first.submit(options.song ?? SMALL_SONG)
    clock.run('1 s')
  }
  const settle = (): void => {
    const isThere = (peer: Peer): boolean =>
      peer.status === 'synced' && peer.pendingOps === 0 && peer.seq === relay.room.currentSeq
    // A connection that was frozen may still be given up by the relay: it has to hold for a while.
    for (let calm = 0, i = 0; calm < 60 && i < 3600; i++) {
      clock.run('1 s')
      calm = peers.every(isThere) ? calm + 1 : 0
    }
  }
  const close = (): void => {
    for (const peer of peers) peer.close()
    relay.close()
  }
  return { clock, random, relay, peers, add, settle, close, ...people } as World &
    Record<Names, Peer>
}

export const set = (id: string, props: Props): SetOp => ({ op: 'set', id, props })

const nodesOf = (doc: Doc): DocNode[] => doc.all().toSorted((a, b) => (a.id < b.id ? -1 : 1))

/** Every copy holds the same, down to the last value. */
export function assertSame(first: { doc: Doc }, ...others: { doc: Doc }[]): void {
  const expected = first.doc
  for (const { doc } of others) {
    if (doc.checksum() === expected.checksum()) continue
    deepEqual(nodesOf(doc), nodesOf(expected))
    equal(doc.checksum(), expected.checksum())
  }
}
