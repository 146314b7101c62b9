// People change clips' settings while others arrange the same clips. Each value is given once, so that it is found
// again: it stands in what became of its clip, unless somebody who saw it took it away, or its person was told.
import { deepEqual } from 'node:assert/strict'
import { envelopeId, nearlyEqual, pause, pointsOf, textOf } from '@vantoro/core'
import type { Doc, DocChange, DroppedOp, Point } from '@vantoro/core'
import { seededRandom } from '@vantoro/core/testing'
import type { SeededRandom } from '@vantoro/core/testing'
import type { Live } from '../../../stand-ins/live/index.ts'
import { picker, unlessRefused } from './actions.ts'
import type { Musician } from './musician.ts'

/** Drawn in the clip. */
const ENVELOPE = 'mixer:pan'
/** The first ones can't be told from other clips'. */
const KEYS = {
  midi: ['muted', 'name', 'color', ENVELOPE],
  audio: ['muted', 'pitchCoarse', 'name', 'gain', 'pitchFine'],
}
const TOLD_MS = 10_000
const UNDONE_MS = 5000
/** What these take away goes without a successor. */
const REMOVING: ReadonlySet<string> = new Set([
  'erase',
  'remove',
  'deleteTime',
  'moveTime',
  'duplicate',
  'duplicateTime',
  'flatten',
])

type Beats = [from: number, to: number]

interface Setting {
  key: string
  value: string | number
  by: Musician
  clip: string
  /** The clips to which its person's app has given it instead. */
  successors: Set<string>
  /** By person: the beats of its clip that they have left. */
  left: Map<Musician, Beats>
  isOver: boolean
}

/** A Live's objects, or the session's. */
type Song = Live['set']['tree'] | Doc

const clipsIn = (song: Song) => [...song.all()].filter(({ type }) => type === 'clip')

const lanesIn = (song: Song): Point[][] =>
  'allLanes' in song ? song.allLanes().map(({ points }) => points) : [...song.all()].map(pointsOf)

/** Of the clip with that setting, as this Live has it. */
function leftOf({ set: { tree } }: Live, { key, value }: Setting): Beats | null {
  const parts = clipsIn(tree).filter(({ id, props }) =>
    key === ENVELOPE
      ? tree.lane(id, key)?.points.some((point) => isSame(point[1], value))
      : isSame(props[key], value),
  )
  const froms = parts.map(({ props }) => Number(props.startMarker))
  const tos = parts.map(({ props }, i) => froms[i]! + Number(props.length))
  return parts.length > 0 ? [Math.min(...froms), Math.max(...tos)] : null
}

const isSame = (a: unknown, b: string | number): boolean =>
  typeof a === 'number' && typeof b === 'number' ? nearlyEqual(a, b, 1e-5) : a === b

export class ClipSettings {
  private readonly random: SeededRandom
  /** Those that the session has taken, and what is on its way there. */
  private readonly settings = new Set<Setting>()
  /** Clips that somebody removed by hand, also just before others changed them. */
  private readonly gone = new Set<string>()
  private readonly without: readonly string[]
  private count = 0

  constructor(seed: number, { envelopes = true } = {}) {
    this.random = seededRandom(seed)
    this.without = envelopes ? [] : [ENVELOPE]
  }

  /** Just before somebody else may arrange the clips at that beat. */
  async change(musician: Musician, beat: number): Promise<void> {
    const { random, settings } = this
    const { live, session, computer } = musician
    const isThere = ({ start, length }: Record<string, unknown>): boolean =>
      Number(start) < beat + 4 && Number(start) + Number(length) > beat
    const id = picker(live, random, () => false)('clip', isThere)
    const { props } = live.set.tree.get(id) ?? {}
    if (!props) return
    const keys = KEYS[props.kind as 'midi' | 'audio']
    const key = random.pick(keys.filter((one) => !this.without.includes(one)))
    const count = ++this.count
    const value = {
      muted: !props.muted,
      pitchCoarse: count % 12,
      name: `${textOf(props.name).replace(/ \(.*/, '')} (${count})`,
      color: count * 0x1111,
      gain: count / 1000,
      pitchFine: count / 10,
      [ENVELOPE]: count / 1000,
    }[key]!
    const clip = session.sync.ids.toDoc(id)
    // With a new one the session may refuse all that is done in it.
    if (!session.client.confirmedDoc.has(clip)) return
    await unlessRefused(async () => {
      const done = this.by(musician, 'set', () =>
        key === ENVELOPE
          ? live.do.draw({ id, target: key, points: [[1, Number(value)]] })
          : live.do.set({ id, props: { [key]: value } }),
      )
      computer.log.debug('sets', { key, value, clip })
      if (typeof value !== 'boolean' && key !== 'pitchCoarse') {
        const successors = new Set<string>()
        const left = new Map<Musician, Beats>()
        const setting = { key, value, by: musician, clip, successors, left, isOver: false }
        settings.add(setting)
        const subscriptions = [
          // Their change is undone then, and they are told so.
          session.client.on('dropped', ({ dropped, ops }) => {
            const isIt = ({ i, keys }: DroppedOp): boolean =>
              ops[i]?.id === envelopeId(clip, key) ||
              (ops[i]?.id === clip && keys?.includes(key) === true)
            if (dropped.some(isIt)) settings.delete(setting)
          }),
          session.client.on('change', (event) => {
            if (event.origin === 'remote')
              setting.isOver ||= this.replaces(event.committed, setting)
            for (const change of event.origin === 'local' ? event.changes : [])
              if (change.kind === 'set' && isSame(change.value, value)) successors.add(change.id)
          }),
        ]
        for (const cancel of subscriptions) computer.clock.after(TOLD_MS, cancel)
        // Live refuses it, as in a frozen track.
        done.catch(() => settings.delete(setting))
      }
      await done
    })
    await pause(computer.clock, random.int(400))
  }

  /** Whether others have given a later one instead, maybe to the clip in which they had just joined it with more. */
  private replaces(committed: readonly DocChange[], setting: Setting): boolean {
    const given = [...this.settings]
    const later = given.slice(given.indexOf(setting) + 1)
    return committed.some(
      (change) =>
        change.kind === 'set' &&
        isSame(change.prev, setting.value) &&
        later.some(({ value }) => isSame(change.value, value)),
    )
  }

  /** Runs what somebody does by hand: they know what they take away. */
  by<T>(musician: Musician, name: string, act: () => T): T {
    const { live, inSession } = musician
    const seen = this.seenIn(live.set.tree)
    const before = new Map(clipsIn(live.set.tree).map(({ id, props }) => [id, { ...props }]))
    const clips = new Set(before.keys())
    const result = act()
    this.end(seen, live.set.tree)
    for (const one of seen) {
      const left = leftOf(live, one)
      if (left) one.left.set(musician, left)
    }
    // As with any control, the last value counts, though a busy Live may not have shown the one before. Of a clip that was
    // cut in two, each part may get another one.
    for (const { id, props } of clipsIn(live.set.tree)) {
      const clip = inSession ? musician.session.sync.ids.toDoc(id) : undefined
      for (const one of this.settings) {
        const was = before.get(id)?.[one.key]
        const isChanged = was !== undefined && was !== props[one.key]
        if (isChanged && (one.clip === clip || isSame(was, one.value))) one.isOver = true
      }
    }
    if (!REMOVING.has(name) || !inSession) return result
    const gone = clips.difference(new Set(clipsIn(live.set.tree).map(({ id }) => id)))
    const ids = new Set(Array.from(gone, (id) => musician.session.sync.ids.toDoc(id)))
    for (const id of ids) this.gone.add(id)
    return result
  }

  async undo(musician: Musician): Promise<void> {
    const { session, computer, live } = musician
    const seen = this.seenIn(live.set.tree)
    const done: DocChange[] = []
    const cancel = session.client.on('change', ({ origin, changes }) => {
      if (origin === 'local') done.push(...changes)
    })
    await session.undo.undoStep()
    cancel()
    // A busy Live shows it later.
    this.end(seen, session.client.doc)
    // Whoever takes back a clip of their own has removed it, unless others come back for it or grow.
    const hasSuccessor = done.some(
      (change) => change.kind === 'create' || (change.kind === 'set' && change.key === 'length'),
    )
    for (const change of hasSuccessor ? [] : done)
      if (change.kind === 'delete') this.gone.add(change.node.id)
    for (const setting of this.settings) if (setting.by === musician) seen.add(setting)
    computer.clock.after(UNDONE_MS, () => this.end(seen, live.set.tree))
  }

  private end(seen: ReadonlySet<Setting>, song: Song): void {
    for (const setting of seen.difference(this.seenIn(song))) setting.isOver = true
  }

  assertThere({ name, live, session }: Musician): void {
    const there = this.seenIn(live.set.tree)
    // What an Undo has brought back must have them.
    const isGone = ({ clip, left }: Setting): boolean => {
      const [from, to] = [0, 1].map((edge) => Array.from(left.values(), (beats) => beats[edge]!))
      // One may have removed its first half, and another the rest.
      const isApart = Math.max(...from!) >= Math.min(...to!)
      return (this.gone.has(clip) || isApart) && !session.client.doc.has(clip)
    }
    const isTold = ({ by, clip, successors }: Setting): boolean =>
      by.problems.some(({ nodeId = '' }) => nodeId === clip || successors.has(nodeId))
    const given = [...this.settings]
    // Whoever gives a clip a name before their busy Live shows another's replaces that, as with any control.
    const isReplaced = ({ key, clip }: Setting, place: number): boolean =>
      given
        .slice(place + 1)
        .some(
          (later) => later.key === key && later.clip === clip && (later.isOver || there.has(later)),
        )
    const lost = given.filter(
      (one, place) =>
        !one.isOver && !isGone(one) && !there.has(one) && !isTold(one) && !isReplaced(one, place),
    )
    const texts = lost.map(({ by, key, value, clip }) => `${by.name}: ${key} ${value} of ${clip}`)
    deepEqual(texts, [], `${name}'s clips lack settings`)
  }

  private seenIn(song: Song): Set<Setting> {
    const clips = clipsIn(song)
    const drawn = lanesIn(song).flat()
    return new Set(
      [...this.settings].filter(({ key, value }) =>
        key === ENVELOPE
          ? drawn.some((point) => isSame(point[1], value))
          : clips.some(({ props }) => isSame(props[key], value)),
      ),
    )
  }
}
