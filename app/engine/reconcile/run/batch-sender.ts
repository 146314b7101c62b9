// One batch: sent, awaited however long Live takes, and handled without a break, so that nothing changes
// the mirror between reading the answer against it and folding the answer in.
import type { FileHandle } from 'node:fs/promises'
import { errorCode, isArrangementClip } from '@vantoro/core'
import type { TimerScope, Cancel } from '@vantoro/core'
import { isViewer, textProp } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { BridgeError, docIdOfLive, openWhenFree } from '../../live/index.ts'
import type { ApplyAnswer, CommandResult, LiveNode } from '../../live/index.ts'
import type { NoteCorrections } from '../corrections/note-corrections.ts'
import type { DirtySet, Work } from '../dirty-set.ts'
import { liveOf, removalOf } from '../lookups.ts'
import type { ReconcilerEvents } from '../options.ts'
import type { CommandResults } from '../results/command-results.ts'
import type { OrderChecks } from '../results/order-checks.ts'
import {
  changedByLive,
  changedInMaking,
  clipsCutOff,
  groupsEmptied,
  noteArrivals,
  takenByLive,
  takesCovered,
} from './answer-reading.ts'
import type { Answer, Arrivals } from './answer-reading.ts'
import { nodesMade, targetOf } from './batches.ts'
import type { Batch, InFlight } from './batches.ts'
import type { WriteJournal } from './write-journal.ts'

const LATE_ANSWER_MS = 30 * 60_000
const FILE_HELD: CommandResult = {
  ok: false,
  code: 'busy',
  error: 'another program, such as a virus scanner, holds the file that Live needs for it',
}

/** What the command has Live read. */
const filesOf = ({ cmd }: Batch[number]): string[] =>
  [
    'path' in cmd && cmd.path,
    'preset' in cmd && cmd.preset,
    cmd.c === 'create' && cmd.type === 'groove' && cmd.props.file,
  ].filter((path) => typeof path === 'string')

type Context = Pick<
  SyncContext,
  | 'bridge'
  | 'client'
  | 'computer'
  | 'shadow'
  | 'ids'
  | 'status'
  | 'localOnly'
  | 'unpaired'
  | 'changedInMaking'
  | 'personAgo'
  | 'submit'
  | 'problem'
  | 'log'
>

interface Parts {
  clock: TimerScope
  dirty: DirtySet
  inFlight: InFlight
  journal: WriteJournal
  results: CommandResults
  orders: OrderChecks
  notes: NoteCorrections
  events: Pick<ReconcilerEvents, 'madeMeanwhile'>
}

export class BatchSender {
  private readonly ctx: Context
  private readonly parts: Parts

  constructor(ctx: Context, parts: Parts) {
    this.ctx = ctx
    this.parts = parts
  }

  /** Resolves with the number of commands that failed. */
  async send(batch: Batch, work: Work, arrivals: Arrivals): Promise<number> {
    const { journal, clock } = this.parts
    try {
      journal.beforeSending(batch)
      const before = this.targetsOf(batch)
      const sentAt = clock.monotonic()
      // The mirror shows no change in it, and a save of a moment ago has the loop from before.
      if (batch.some(({ cmd }) => cmd.c === 'loopset')) this.ctx.shadow.willChange()
      const { results, state, beganAt = sentAt } = await this.answerOf(batch)
      if (clock.stopped) return 0
      const answer = { batch, results, state: this.ctx.shadow.withoutOvertaken(state), beganAt }
      if ((this.ctx.personAgo() ?? Infinity) <= clock.monotonic() - sentAt) {
        for (const [id, keys] of changedInMaking(answer)) this.ctx.changedInMaking.set(id, keys)
      }
      const failed = this.handle(answer, before, work, arrivals)
      await this.remakeVanished(answer)
      return failed
    } finally {
      journal.ended()
    }
  }

  /** By Live id: the objects that the batch changes, moves or deletes, as they are now. */
  private targetsOf(batch: Batch): Map<string, LiveNode> {
    const targets = new Map<string, LiveNode>()
    for (const { cmd } of batch) {
      const live = this.ctx.shadow.get(targetOf(cmd) ?? '')
      if (live) targets.set(live.id, { ...live, props: { ...live.props } })
    }
    return targets
  }

  private async answerOf(all: Batch): Promise<ApplyAnswer> {
    const opened: FileHandle[] = []
    const held = await this.heldBack(all, opened)
    const batch = all.filter((planned) => !held.has(planned))
    const { results, ...answer } = await this.answerTo(batch).finally(() => {
      for (const file of opened) file.close().catch(() => {})
    })
    const resultOf = (planned: Batch[number]): CommandResult =>
      held.has(planned) ? FILE_HELD : results[batch.indexOf(planned)]!
    return { ...answer, results: all.map(resultOf) }
  }

  /**
   * Live gives up at once on a file that it can't read. The others stay open on Windows, or a virus scanner
   * could take one before Live has it.
   */
  private async heldBack(batch: Batch, opened: FileHandle[]): Promise<ReadonlySet<Batch[number]>> {
    const { computer } = this.ctx
    const held = new Set<Batch[number]>()
    for (const planned of batch) {
      for (const path of filesOf(planned)) {
        if (computer.folders.folderKnownOut(path)) continue
        try {
          const file = await openWhenFree(path, computer)
          if (computer.platform === 'win32') opened.push(file)
          else await file.close()
        } catch (error) {
          if (errorCode(error) !== 'ENOENT') held.add(planned)
        }
      }
    }
    return held
  }

  /** Live finishes a batch that it began, however late: sent again, it would be carried out twice. */
  private async answerTo(batch: Batch): Promise<ApplyAnswer> {
    try {
      return await this.ctx.bridge.apply(batch.map(({ cmd }) => cmd))
    } catch (error) {
      if (!(error instanceof BridgeError) || error.code !== 'timeout' || !error.late) throw error
      this.ctx.log.warn(
        "Live hasn't answered a batch for a long time: waiting for the answer (it finishes what it began)",
        { commands: batch.length },
      )
      const { promise: givenUp, reject } = Promise.withResolvers<never>()
      const cancel: Cancel = this.parts.clock.after(LATE_ANSWER_MS, () => reject(error))
      return await Promise.race([error.late, givenUp]).finally(cancel)
    }
  }

  private handle(
    answer: Answer,
    before: ReadonlyMap<string, LiveNode>,
    work: Work,
    arrivals: Arrivals,
  ): number {
    const { ctx } = this
    const { clock, dirty, inFlight, journal, results, orders, notes } = this.parts
    let taken: string[]
    let lostTakes: string[]
    let emptied: string[]
    let cutOff: ReadonlySet<string>
    let deletedNotes: LiveNode[]
    try {
      journal.answered(answer.batch)
      noteArrivals(ctx.shadow, answer, arrivals)
      for (const id of changedByLive(ctx, answer.state)) dirty.mark(id)
      taken = takenByLive(ctx, answer)
      lostTakes = takesCovered(ctx, answer)
      emptied = groupsEmptied(ctx, answer)
      cutOff = clipsCutOff(ctx, answer)
      deletedNotes = answer.state.deletes
        .flatMap((id) => ctx.shadow.get(id) ?? [])
        .filter(({ type }) => type === 'note')
    } finally {
      // Whatever throws: a mirror that lacks what Live made would have it all made again.
      ctx.shadow.apply(answer.state)
      ctx.status.changedAt = clock.now()
      inFlight.noteAnswered(answer.beganAt)
    }
    for (const id of lostTakes) this.endTake(id)
    for (const id of emptied) ctx.submit({ op: 'delete', id }, 'sync')
    const failed = results.afterApply(answer, before, work)
    for (const id of taken) {
      dirty.wake(id)
      // It is made anew, and the session keeps its automation.
      if (!liveOf(ctx, id)) journal.noteReloaded(id)
    }
    orders.recheckOrders(answer)
    notes.followLiveNotes(answer, deletedNotes)
    this.sortOutNewObjects(answer, cutOff)
    return failed
  }

  /** Nothing can make Live go on with it, so the person has to know at once. */
  private endTake(docId: string): void {
    const { ctx } = this
    const track = ctx.client.doc.get(ctx.client.doc.get(docId)?.parent ?? '')
    const where = track ? ` on “${textProp(track, 'name')}”` : ''
    const message = `Just as you began to record${where}, a collaborator's clip came to that place and ended your take: please record it again`
    ctx.submit({ op: 'delete', id: docId }, 'sync')
    ctx.problem({ nodeId: docId, code: 'take_ended', message })
  }

  /** A later clip of the same batch covered them, or the person removed them: Live tells of that after its answer. */
  private async remakeVanished({ batch, results }: Answer): Promise<void> {
    const { shadow, client, bridge } = this.ctx
    const vanished = batch.flatMap(({ cmd, docId }, index) =>
      cmd.c === 'create' && results[index]?.ok && !shadow.has(cmd.id) ? docId : [],
    )
    if (vanished.length > 0) await bridge.heardAll()
    for (const docId of vanished)
      if (isArrangementClip(client.doc.get(docId))) this.parts.dirty.mark(docId)
  }

  /** New objects that no command asked for: Live's in what the batch made or loaded, or the person's. */
  private sortOutNewObjects({ batch, state }: Answer, cutOff: ReadonlySet<string>): void {
    const { ctx } = this
    const { shadow, ids, client, localOnly, log } = ctx
    const made = new Set(batch.flatMap((planned) => nodesMade(ids, planned)))
    const filled = new Set(
      batch.flatMap(({ kind, docId }) => (kind === 'retype' || kind === 'clipcopy' ? docId : [])),
    )
    const isInside = ({ parent }: LiveNode, all: ReadonlySet<string>): boolean => {
      const above = shadow.get(parent ?? '')
      return above !== undefined && (all.has(ids.toDoc(above.id)) || isInside(above, all))
    }
    // Live adds no music to what it makes.
    const isLives = (live: LiveNode): boolean =>
      isInside(live, filled) || (!['clip', 'note'].includes(live.type) && isInside(live, made))
    for (const upsert of state.upserts) {
      const live = upsert.new ? shadow.get(upsert.id) : undefined
      if (!live || localOnly.has(live.id)) continue
      const docId = docIdOfLive(ids, live)
      if (made.has(docId) || filled.has(docId) || client.doc.has(docId)) continue
      const fields = { id: live.id, type: live.type }
      if (isLives(live) || cutOff.has(live.id) || isViewer(ctx)) {
        log.debug('removing an object Live added on its own', fields)
        // Live may report it once more until then.
        if (cutOff.has(live.id)) ctx.unpaired.add(live.id)
        this.parts.dirty.mark(docId, removalOf(ctx, live))
      } else {
        log.debug('sharing an object made in Live during an update', fields)
        this.parts.events.madeMeanwhile(live, upsert)
      }
    }
  }
}
