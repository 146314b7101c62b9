// A virtual Live on a simulated clock, mirrored without a socket, and the simplest loop that makes it
// follow a document: plan, apply, and plan again what waited.
import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { Doc, diffDocs, isNodeType } from '@vantoro/core'
import type { DocNode, DocOp } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { notesInLive, sameValue } from '../../app/engine/context/index.ts'
import { IdMap, Shadow, docIdOfLive, liveToDoc } from '../../app/engine/live/index.ts'
import type { ApplyAnswer, LiveChanges, LiveSnapshot } from '../../app/engine/live/index.ts'
import { plan } from '../../app/engine/reconcile/index.ts'
import type { Abilities, PlanDeps, PlanResult } from '../../app/engine/reconcile/index.ts'
import { REQUESTS, startLive } from '../../stand-ins/live/index.ts'
import type { Live, LiveOptions } from '../../stand-ins/live/index.ts'

const ABILITIES: Required<Abilities> = {
  structure: true,
  retype: true,
  takeMoves: true,
  sceneMoves: true,
  returnMoves: true,
  links: true,
  pluginLoad: true,
  maxLoad: true,
  clipEnvelopes: true,
  clipTracks: true,
  groovePool: true,
  clipGroove: true,
  grooveIds: true,
  deviceSamples: true,
}
const BATCH = 250
/** Longer than any of Live's habits takes. */
const SETTLE_MS = 1000

export interface Run {
  commands: PlanResult['commands']
  /** The codes of the commands that Live refused. */
  refused: string[]
}

const overTheWire = <T>(message: unknown): T => JSON.parse(JSON.stringify(message)) as T

export class MirroredLive {
  readonly live: Live
  readonly shadow: Shadow
  private readonly ids = new IdMap()
  private readonly clock: ManualClock

  static async start(options: LiveOptions = {}): Promise<MirroredLive> {
    const clock = new ManualClock()
    const mirrored = new MirroredLive(await startLive({ ...options, clock }), clock)
    clock.run(SETTLE_MS)
    return mirrored
  }

  private constructor(live: Live, clock: ManualClock) {
    this.live = live
    this.clock = clock
    this.shadow = Shadow.from(
      overTheWire<LiveSnapshot>(REQUESTS.snapshot!(live, { t: 'snapshot', rid: 0 })),
    )
    live.script.push = (message) => {
      if (message.t === 'changes') this.shadow.apply(overTheWire<LiveChanges>(message))
    }
  }

  /** Lets time pass until the work is done and Live has told all that came of it. */
  async settle<T>(work: Promise<T>): Promise<T> {
    let done = false
    void Promise.allSettled([work]).then(() => (done = true))
    while (!done) await this.clock.runAsync(SETTLE_MS)
    this.clock.run(SETTLE_MS)
    return work
  }

  /** The Set as a document. An audio clip's file is named after its path. */
  toDoc(reference = Doc.empty()): Doc {
    const doc = liveToDoc(this.shadow, this.ids, reference)
    for (const { id, type, props } of this.shadow.nodes.values()) {
      const name = props._path
      if (type !== 'clip' || typeof name !== 'string') continue
      const sha256 = createHash('sha256').update(name).digest('hex')
      doc.apply({ op: 'set', id, props: { file: { sha256, name, size: 1 } } })
    }
    return doc
  }

  /** The Set as a document that someone changed. */
  edited(...ops: DocOp[]): Doc {
    const doc = this.toDoc()
    for (const op of ops) assert.equal(doc.apply(op).status, 'applied', JSON.stringify(op))
    return doc
  }

  /** Plans what differs, then what waited, then everything, until that gives no command. */
  async follow(doc: Doc, maxRuns: number): Promise<Run[]> {
    const runs: Run[] = []
    const changes = diffDocs(this.toDoc(doc), doc)
    let dirty = new Set(changes.map((change) => ('node' in change ? change.node.id : change.id)))
    for (let everything = false; ;) {
      const removed = this.notIn(doc)
      if (everything) dirty = new Set([...doc.all().map(({ id }) => id), ...removed.keys()])
      const result = plan(dirty, removed, this.deps(doc))
      if (result.commands.length === 0 && everything) return runs
      everything = result.commands.length === 0
      if (everything) continue
      runs.push(await this.send(result))
      this.acceptDerivedNames(doc, result)
      const { deferred, freezeWaits, kindWaits, instrumentWaits, lastWaits } = result
      dirty = new Set(
        [deferred, freezeWaits, kindWaits, instrumentWaits, lastWaits].flatMap((ids) => [...ids]),
      )
      if (runs.length >= maxRuns) return runs
    }
  }

  /** How the Set differs from what one Live can hold of the document. */
  differences(doc: Doc): string[] {
    const wanted = doc.clone()
    for (const { id, type } of doc.all()) {
      if (type !== 'clip') continue
      const notes = doc.children(id, 'note')
      const held = new Map(notesInLive(notes).map(({ id, props }) => [id, props]))
      for (const { id } of notes) {
        const props = held.get(id)
        wanted.apply(props ? { op: 'set', id, props } : { op: 'delete', id })
      }
    }
    return diffDocs(this.toDoc(wanted), wanted)
      .filter(
        (change) => change.kind !== 'set' || !sameValue(change.value, change.prev, change.key),
      )
      .map((change) => JSON.stringify(change))
  }

  /**
   * An unnamed audio track with several clips keeps the name that it once had, which no command can
   * give it: the session takes Live's, as it does with every value that Live corrects.
   */
  private acceptDerivedNames(doc: Doc, { commands }: PlanResult): void {
    for (const { cmd, docId: id } of commands) {
      if (cmd.c !== 'set' || cmd.props.nameOwn !== '') continue
      const { kind, name } = this.shadow.get(id)?.props ?? {}
      if (kind !== 'audio' || this.shadow.children(id, 'clip').length < 2) continue
      doc.apply({ op: 'set', id, props: { name: name! } })
    }
  }

  private deps(doc: Doc): PlanDeps {
    const { shadow, ids } = this
    const none = { localOnly: new Set<string>(), failed: new Map<string, string>() }
    return {
      doc,
      shadow,
      ids,
      ...none,
      ...ABILITIES,
      filePath: ({ name }) => name,
      nameBehind: (id, name) => doc.apply({ op: 'set', id, props: { name } }),
    }
  }

  private notIn(doc: Doc): Map<string, DocNode> {
    const removed = new Map<string, DocNode>()
    for (const ln of this.shadow.nodes.values()) {
      const id = docIdOfLive(this.ids, ln)
      const { type } = ln
      if (!doc.has(id) && isNodeType(type)) removed.set(id, { ...ln, id, type, order: null })
    }
    return removed
  }

  private async send({ commands }: PlanResult): Promise<Run> {
    const refused: string[] = []
    const sendBatches = async (): Promise<void> => {
      for (let from = 0; from < commands.length; from += BATCH) {
        const cmds = commands.slice(from, from + BATCH).map(({ cmd }) => cmd)
        const answer = await REQUESTS.apply!(this.live, overTheWire({ t: 'apply', rid: 0, cmds }))
        const { results, state } = overTheWire<ApplyAnswer>(answer)
        this.shadow.apply(state)
        for (const [i, { ok, code }] of results.entries())
          if (!ok) refused.push(`${cmds[i]!.c}: ${code}`)
      }
    }
    await this.settle(sendBatches())
    return { commands, refused }
  }
}
