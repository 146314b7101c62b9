// The random actions of a session: edits, network faults and relay faults.
import type { Doc, DocOp, NodeType, Props } from '@vantoro/core'
import { randomOp } from '@vantoro/core/testing'
import type { Marks } from './marks.ts'
import type { Peer } from './peer.ts'
import { set } from './world.ts'
import type { World } from './world.ts'

export interface Scene extends World {
  /** Those who edit, on connections that break. */
  actors: Peer[]
  host: Peer
  marks: Marks
  /** Whether work done offline is merged. */
  merges: boolean
}

type Act = (scene: Scene, peer: Peer) => void

const NAMED: ReadonlySet<NodeType> = new Set(['master', 'track', 'return', 'scene', 'clip'])
const PREVIEW = 'preview1'

/** More keys than one operation carries. */
const WIDE: Props = Object.fromEntries(
  Array.from({ length: 4200 }, (_, i) => [`vp:00000000.${i}`, i / 4200]),
)

const PEOPLE: [weight: number, act: Act][] = [
  [60, edit],
  [5, preview],
  [5, decide],
  [2, bringIn],
  [1, turnManyKnobs],
]
const NETWORK: [weight: number, act: Act][] = [
  [30, (_, peer) => peer.cut()],
  [15, (_, peer) => peer.freeze()],
  [45, (_, peer) => peer.join()],
  [
    10,
    ({ random }, peer) => void (peer.conditions.bytesPerSecond = random.pick([null, 2000, 50_000])),
  ],
  [5, ({ actors }) => actors.forEach((each) => each.cut())],
  [5, ({ actors }) => actors.forEach((each) => each.join())],
  [4, restartRelay],
  [4, ({ relay }) => relay.failNextSave()],
  [1, sendOut],
]

export function act(scene: Scene, peer: Peer): void {
  const acts = scene.random.chance(0.25) ? NETWORK : PEOPLE
  let at = scene.random() * acts.reduce((sum, [weight]) => sum + weight, 0)
  const [, chosen] = acts.find(([weight]) => (at -= weight) < 0)!
  chosen(scene, peer)
}

/** A track has the name as typed beside the one that Live derives from it, and a rename changes both. */
const rename = (doc: Doc, id: string, name: string): DocOp =>
  set(id, { name, ...(doc.get(id)?.props.nameOwn !== undefined && { nameOwn: name }) })

function edit({ random, marks }: Scene, peer: Peer): void {
  const sync = random.chance(0.2)
  for (let i = random.int(9); i > 0; i--) submit(peer, randomOp(random, peer.doc), sync)
  const { id } = random.pick(peer.doc.all().filter(({ type }) => NAMED.has(type)))
  const text = marks.next()
  if (submit(peer, rename(peer.doc, id, text), sync)) marks.add(peer, id, text)
}

/** Whoever edits what a preview shows has decided for it. */
function submit(peer: Peer, op: DocOp, sync = false): boolean {
  for (const id of peer.holdsTouchedBy(op)) choose(peer, id, 'mine')
  const [result] = peer.submit([op], { sync })
  return result?.status === 'applied'
}

/** An edit that waited for the end of a merge came before the merge's question, and has answered it. */
export function answerQuestions(peer: Peer): void {
  peer.on('merged', ({ conflicts }) => {
    const isAsked = (id: string): boolean => conflicts.some((conflict) => conflict.id === id)
    for (const op of peer.unconfirmedEdits()) {
      if (peer.holdsTouchedBy(op).some(isAsked)) submit(peer, op)
    }
  })
}

function choose(peer: Peer, id: string, status: 'mine' | 'theirs'): void {
  const chosen = status === 'mine' ? (peer.heldOps(id) ?? []) : []
  peer.unholdInto(id, () => {
    // Nothing else stays open of the nodes that the choice writes to, or makes again.
    const others = chosen.flatMap((op) => peer.holdsTouchedBy({ op: 'delete', id: op.id }))
    for (const other of others) peer.unhold(other)
    peer.submit([...chosen, set(id, { status })], { decision: true })
  })
}

/** Something is shown here only, or no longer. */
function preview({ random }: Scene, peer: Peer): void {
  if (peer.heldOps(PREVIEW)) {
    peer.unhold(PREVIEW)
    return
  }
  const { id } = random.pick(peer.confirmedDoc.children('song', 'track'))
  if (peer.pendingOps === 0) peer.hold(PREVIEW, [set(id, { volume: random(), pan: random() })])
}

function decide({ random }: Scene, peer: Peer): void {
  const open = peer.holds().filter((id) => peer.doc.get(id)?.props['status'] === 'open')
  const id = open[random.int(open.length)]
  if (id !== undefined) choose(peer, id, random.pick(['mine', 'theirs']))
}

/** Work that was done without this client, such as in Live while the app was closed. */
function bringIn({ random, marks, merges }: Scene, peer: Peer): void {
  const isReady = peer.status === 'synced' && (peer.pendingOps === 0 || peer.isMerging)
  if (!merges || !isReady) return
  const base = peer.confirmedDoc.clone()
  const mine = base.clone()
  for (let i = 0; i < 5; i++) mine.apply(randomOp(random, mine))
  const { id } = random.pick(base.all().filter((node) => NAMED.has(node.type) && mine.has(node.id)))
  const text = marks.next()
  if (mine.apply(rename(mine, id, text)).status === 'applied') marks.add(peer, id, text)
  peer.mergeOffline(base, mine)
}

function turnManyKnobs({ random }: Scene, peer: Peer): void {
  const devices = peer.doc.all().filter(({ type }) => type === 'device')
  const device = devices[random.int(devices.length)]
  if (device) submit(peer, set(device.id, WIDE))
}

function restartRelay({ random, relay, clock, merges }: Scene): void {
  const { currentSeq } = relay.room
  relay.kill()
  if (merges && random.chance(0.3)) relay.loseBatchesAfter(currentSeq - random.int(8))
  clock.run(random.int(20_000))
  relay.start()
}

/** The host removes someone, who comes back with the invite link. */
function sendOut({ host, clock }: Scene, { clientId = 'nobody' }: Peer): void {
  // Whether it succeeds depends on the network.
  host.request({ t: 'remove', clientId }).catch(() => {})
  clock.run(100)
}
