// Several people edit for hours while their connections break, driven by a seed. At the end all
// documents are equal, and no work was lost without a report.
import { equal } from 'node:assert/strict'
import type { DocOp } from '@vantoro/core'
import { expectConsistent } from '@vantoro/core/testing'
import { Marks } from './marks.ts'
import type { PeerOptions } from './peer.ts'
import { act, answerQuestions } from './random-actions.ts'
import { assertSame, world } from './world.ts'

const PEOPLE = ['ann', 'ben', 'cem', 'dora', 'eli'] as const
/** Limits so low that people are rate-limited. */
const STRICT = { messagesPerSecond: 4, messageBurst: 8 }

export interface RandomSessionOptions {
  seed: number
  /** Rounds of something happening, some seconds or minutes apart. */
  rounds?: number
  peer?: PeerOptions
}

export function runRandomSession({ seed, rounds = 120, peer = {} }: RandomSessionOptions): void {
  const people = PEOPLE.slice(0, 2 + (seed % 4))
  const limits = seed % 3 === 0 ? STRICT : {}
  let isFull = false
  const hasNoRoomFor = (ops: DocOp[]): boolean => isFull && ops.some(({ op }) => op === 'create')
  const life = world({ seed, people, peer, relay: { limits, hasNoRoomFor } })
  const { random, clock, relay, peers } = life
  const actors = [...peers]
  const host = life.add('host', { role: 'host', conditions: { latency: [1, 1] } })
  const viewer = life.add('viewer', { role: 'viewer' })
  const marks = new Marks(host)
  for (const one of actors) {
    marks.follow(one)
    answerQuestions(one)
  }
  host.connect()
  viewer.connect()
  clock.run('1 s')

  const scene = { ...life, actors, host, marks, merges: peer.merge !== false }
  for (let round = 0; round < rounds; round++) {
    isFull = seed % 7 === 0 && round > rounds / 2
    act(scene, random.pick(actors))
    clock.run(random.chance(0.1) ? random.int(3_600_000) : random.int(4000))
  }

  for (const one of actors) {
    one.conditions.bytesPerSecond = null
    one.join()
  }
  clock.run('1 min')
  // The host removed them while their connection stood still, and only now could they hear of it.
  for (const one of actors) if (one.status === 'closed') one.join()
  life.settle()
  for (const one of peers) {
    equal(one.status, 'synced', one.name)
    assertSame(relay, { doc: one.confirmedDoc })
    expectConsistent(one.doc)
    // Whoever has an open conflict still sees their own side of it. What others do around a preview
    // that makes or deletes something may show only after the next rebuild.
    const held = one.holds().flatMap((id) => one.heldOps(id)!)
    if (held.some(({ op }) => op !== 'set')) continue
    const seen = one.confirmedDoc.clone()
    for (const op of held) seen.apply(op)
    assertSame({ doc: seen }, one)
  }
  marks.expectAccountedFor()
  life.close()
}
