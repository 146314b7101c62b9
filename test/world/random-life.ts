// Several people edit for hours while their lines break, as a seed tells it. At the end all documents
// are one, and nothing that anyone made is gone without a word.
import { ok } from 'node:assert/strict'
import type { DocOp } from '@vantoro/core'
import { expectSound, randomOp } from '@vantoro/core/testing'
import type { Peer, PeerOptions } from './peer.ts'
import { assertSame, set, world } from './world.ts'
import type { World } from './world.ts'

const PEOPLE = ['ann', 'ben', 'cem', 'dora', 'eli'] as const

export interface Life {
  seed: number
  /** Rounds of something happening, some seconds or minutes apart. */
  rounds?: number
  peer?: PeerOptions
}

/** A value that nobody else writes, so that its fate can be followed. */
interface Mark {
  peer: Peer
  id: string
  text: string
  /** The same person wrote something else in its place, or deleted the node. */
  replaced?: true
}

export function liveThrough({ seed, rounds = 120, peer = {} }: Life): void {
  const people = PEOPLE.slice(0, 2 + (seed % 4))
  const life = world({ seed, people, peer })
  const { random, clock, peers } = life
  const marks: Mark[] = []
  /** Everything that the relay ever committed, as a witness on a perfect line heard it. */
  const committed = new Set<string>()
  const witness = life.add('witness', { weather: { latency: [1, 1] } })
  const note = ({ ops }: { ops: DocOp[] }): void => {
    for (const text of ops.flatMap(marksIn)) committed.add(text)
  }
  witness.on('batch', note)
  witness.on('synced', ({ catchup }) => catchup?.forEach(note))
  witness.connect()
  clock.run('1 s')
  const actors = peers.filter((one) => one !== witness)
  for (const peer of actors) {
    peer.on('change', (change) => {
      if (change.origin !== 'local') return
      for (const made of change.changes) {
        const gone = made.kind === 'delete' ? made.node.id : null
        const renamed = made.kind === 'set' && made.key === 'name' ? made.id : null
        for (const mark of marks) {
          if (mark.peer === peer && (mark.id === gone || mark.id === renamed)) mark.replaced = true
        }
      }
    })
  }

  for (let round = 0; round < rounds; round++) {
    const actor = random.pick(actors)
    if (random.chance(0.25)) disturb(life, actor)
    else {
      const ops = Array.from({ length: 1 + random.int(8) }, () => randomOp(random, actor.doc))
      actor.submit(ops)
      const named = random.pick(actor.doc.all().filter(({ type }) => NAMED.has(type)))
      const text = `mark-${round}`
      const [result] = actor.submit([set(named.id, { name: text })])
      if (result?.status === 'applied') marks.push({ peer: actor, id: named.id, text })
    }
    clock.run(random.chance(0.1) ? random.int(3_600_000) : random.int(4000))
  }

  if (!life.relay.isUp) life.relay.start()
  for (const one of actors) {
    one.weather.bytesPerSecond = null
    one.join()
  }
  life.settle()
  assertSame(life.relay, ...peers.map(({ confirmedDoc }) => ({ doc: confirmedDoc })))
  // Whoever has an open conflict still sees their own side of it.
  assertSame(life.relay, ...peers.filter((one) => one.holds().length === 0))
  for (const one of actors) {
    ok(one.status === 'synced', `${one.name} is ${one.status}`)
    expectSound(one.doc)
  }
  for (const mark of marks) {
    const told = mark.peer.told.some(({ op }) => marksIn(op).includes(mark.text))
    ok(
      committed.has(mark.text) || mark.replaced || told,
      `${mark.peer.name}'s ${mark.text} on ${mark.id} is gone without a word`,
    )
  }
  life.close()
}

const NAMED: ReadonlySet<string> = new Set(['master', 'track', 'return', 'scene', 'clip'])

/** Also those within a conflict's record. */
const marksIn = (op: DocOp): string[] => JSON.stringify(op).match(/mark-\d+/g) ?? []

/** What happens to networks and servers. */
function disturb({ random, relay, clock }: World, peer: Peer): void {
  const what = random()
  if (what < 0.3) peer.cut()
  else if (what < 0.45) peer.freeze()
  else if (what < 0.55) peer.weather.bytesPerSecond = random.pick([null, 2000, 50_000])
  else if (what < 0.62 && relay.isUp) {
    relay.kill()
    clock.run(random.int(20_000))
    relay.start()
  } else peer.join()
}
