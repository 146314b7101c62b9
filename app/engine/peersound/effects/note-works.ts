// Finds the clips of instruments that can be rendered from notes although the plug-in renders can't: one
// inside a rack, whose route Live tells, and one whose arriving notes a peer's Player logged.
import { readFile, stat } from 'node:fs/promises'
import { clamp } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { sameValue } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import * as render from '../../render/index.ts'
import type {
  ChainPlugin,
  ChainUnit,
  ClipExact,
  ExactNote,
  LiveClipRenders,
  NoteRoute,
  OkLiveChain,
} from '../../render/index.ts'
import { jobParams } from '../base/job-plugins.ts'
import { arrivalOf, heardDuration, readNotesIn } from '../notes-in/notes-log.ts'
import { SELECTOR } from '../rack-knobs/inner-targets.ts'
import { isWaiting, stepsAt } from '../sound/clip-captures.ts'
import type { ClipStep } from '../sound/clip-captures.ts'
import type { NoteWork } from './effect-jobs.ts'
import { parameterNames } from './exact-effects.ts'
import type { ExactEffects } from './exact-effects.ts'
import type { EffectScope } from './scope.ts'

const ALL_SOUND_OFF = 120
const MOST_NOTES_BYTES = 16 * 2 ** 20
const ROUTE_SETTING = /^c:.*(?::z\.|:(?:in|out|choke)$)/
const TAIL_WHY = `a MIDI effect inside the rack holds a note on more than ${render.RENDER_MAXTAIL} seconds past the clip, which a render of the clip doesn't keep`
const CHOKE_WHY =
  "another pad of its choke group plays in the clip, and the render program here can't give it that choke"

/** Whether the device at one inner path gets the notes before the plug-in at another. */
function beforeOnWay(path: string, at: string): boolean {
  const [parts, others] = [path.split('.'), at.split('.')]
  const last = parts.length - 1
  const isBeside =
    parts.length % 2 === 0 && parts.slice(0, last).every((part, i) => part === others[i])
  return isBeside && Number(parts[last]) < Number(others[last])
}

/** Undefined unless Live's rack routes notes as the session's does. */
export function notesWay(
  ctx: SyncContext,
  trackId: string,
  unit: ChainUnit,
): NoteRoute | undefined {
  const { doc } = ctx.client
  const inner = render.innerOf(doc, unit.deviceId)
  if (!inner || inner.arrives || unit.kind !== 'instrument') return undefined
  const { rack, sound } = inner
  const first = doc
    .children(trackId, 'device')
    .find(({ props }) => props.kind === 'instrument' || props.kind === 'midi_effect')
  const here = render.innerHere(ctx, unit.deviceId)?.plugin
  const live = ctx.shadow.get(ctx.ids.toLive(rack.id))?.props
  if (
    first?.id !== rack.id ||
    rack.props.kind !== 'instrument' ||
    !here ||
    here.missing ||
    live?._nsig !== sound.sig
  )
    return undefined
  const routes = (key: string): boolean =>
    ROUTE_SETTING.test(key) ||
    (key.startsWith('n:') && beforeOnWay(key.split(':')[2] ?? '', sound.path))
  const differs = Object.entries(rack.props).some(
    ([key, value]) => value !== null && routes(key) && !sameValue(value, live[key], key),
  )
  return differs ? undefined : render.noteWay(here.route)
}

const reasonsIn = ({ inexact }: Pick<ClipExact, 'inexact'>): string | undefined =>
  render.firstInexact({ inexact }, 1) < 1 ? inexact.map(({ why }) => why).join('; ') : undefined

export class NoteWorks {
  private readonly scope: EffectScope
  private readonly exact: ExactEffects

  constructor(scope: EffectScope, exact: ExactEffects) {
    this.scope = scope
    this.exact = exact
  }

  /** Its instrument is a plug-in on the track, and only Live knows which notes reach it. */
  isHeard(chain: OkLiveChain): boolean {
    const { doc } = this.scope.ctx.client
    const unit = chain.units[chain.first]
    if (chain.audio || !unit?.plugin || unit.inner || unit.kind !== 'instrument') return false
    if (chain.first > 0) return !render.pluginRenderable(chain, chain.first, doc)
    return doc.children(chain.trackId, 'clip').some(render.clipHasGroove)
  }

  async insideRack(chain: OkLiveChain, plugin: ChainPlugin, way: NoteRoute): Promise<NoteWork[]> {
    const { scope } = this
    const { ctx, model } = scope
    const { trackId } = chain
    const { deviceId } = plugin
    const inner = await this.exact.innerTargetsOf([plugin], true)
    if (!scope.isCurrent(chain)) return []
    const { doc } = ctx.client
    const reasons = model.chainInexact(doc, trackId, [plugin])
    const exactOf = model.clipExacts(doc, trackId, [plugin], reasons, inner)
    const rack = render.innerOf(doc, deviceId)?.rack

    return stepsAt(scope, trackId, deviceId)
      .filter(isWaiting)
      .flatMap(({ one, step }) => {
        const { clip, playback } = one
        const leave = (whose: string, why: string): [] => {
          scope.leaveToLive(
            step.sig,
            `${scope.where(deviceId)}: a clip's sound is left to what ${whose} Live plays (${why})`,
          )
          return []
        }
        const selector = rack && this.selectorOf(trackId, rack, clip)
        const time = render.wayTimeOf(model.songTimeOf(doc), render.arrangementStart(clip), clip)
        const passes = render.passesOf(clip, playback)
        const loops = playback.mode === 'loop'
        const onePass = loops || (clip.props.view === 'arrangement' && passes.length === 1)
        const arriving = way(
          onePass ? render.liveOrder(playback.notes) : playback.notes,
          selector,
          undefined,
          time,
          onePass,
        )
        if (!arriving)
          return leave(
            "its owner's",
            "the chain selector drawn on the notes' way can't be followed over it",
          )
        if (arriving.length === 0 || !scope.mayTry(deviceId, step.sig)) return []

        const exact = exactOf(clip, playback)
        const rounds = passes.map(({ at, from, to }) => ({ at, length: to - from }))
        const ordered = loops
          ? render.inRoundsOrder(exact.notes, rounds)
          : onePass
            ? render.liveOrder(exact.notes)
            : exact.notes
        const chokes: number[] = []
        const notes = (way(ordered, selector, chokes, time, onePass) ?? []).map((note) => ({
          release: render.LIVE_RELEASE,
          channel: 0,
          ...note,
        }))
        const latest =
          time.after(playback.length * (loops ? 2 : 1), render.RENDER_MAXTAIL) + render.EPS
        const why = this.whyNot(notes, chokes, latest) ?? reasonsIn(exact)
        if (why) return leave("this computer's", why)
        const fed = { ...one, playback: { ...playback, notes: arriving } }
        return [this.workOf(trackId, plugin, { one: fed, step }, { ...exact, notes }, chokes)]
      })
  }

  async notesInFor(chain: OkLiveChain, plugin: ChainPlugin): Promise<NoteWork[]> {
    const { scope } = this
    const { ctx, model } = scope
    const [{ trackId }, { deviceId }] = [chain, plugin]
    const { clips } = model.liveRendersOf(ctx.client.doc, trackId)
    const works: NoteWork[] = []
    for (const { one, step } of stepsAt(scope, trackId, deviceId).filter(isWaiting)) {
      if (chain.first === 0 && !render.clipHasGroove(one.clip)) continue
      const notes = await this.arrivedNotes(chain, { one, step }, clips)
      if (!notes?.length) continue
      const { doc } = ctx.client
      const exact = model.clipExacts(
        doc,
        trackId,
        [plugin],
        model.pluginsInexact(doc, trackId, [plugin]),
      )(one.clip, one.playback)
      const why = reasonsIn({
        inexact: exact.inexact.filter((reason) => reason.why !== render.GROOVE_WHY),
      })
      const leave = (whose: string, reason: string): void =>
        scope.leaveToLive(
          step.sig,
          `${scope.where(deviceId)}: ${whose} sound is left to what its owner's Live plays (${reason})`,
        )
      if (exact.mpe) leave("an MPE plug-in's", "its notes' expression is the clip's own")
      else if (why) leave("a clip's", why)
      else works.push(this.workOf(trackId, plugin, { one, step }, { ...exact, notes }, []))
    }
    return works
  }

  private async arrivedNotes(
    chain: OkLiveChain,
    { one, step }: ClipStep,
    clips: readonly LiveClipRenders[],
  ): Promise<ExactNote[] | undefined> {
    const { scope } = this
    const { key, sig } = arrivalOf(chain, one, clips)
    const kept = render.keptCapture(one.clip, key)
    if (kept?.sig !== sig || !scope.mayTry(step.deviceId, step.sig)) return undefined
    const path = scope.fetches.pathOf(kept.ref)
    if (path === undefined) return undefined
    const { size } = await stat(path).catch(() => ({ size: Infinity }))
    const text = size <= MOST_NOTES_BYTES ? await readFile(path, 'utf8').catch(() => '') : ''
    const notes = readNotesIn(text)
    if (!notes) {
      scope.countFailure(step.sig)
      scope.event(`${scope.where(step.deviceId)}: the notes that came in for a clip can't be read`)
    }
    return notes?.map((note) => ({
      ...note,
      duration: heardDuration(note.duration, scope.model.noLengthNotes()),
      velocity: clamp(note.velocity, 1, 127),
      release: clamp(note.release, 0, 127),
      channel: clamp(Math.round(note.channel), 0, 15),
    }))
  }

  /** The chain selector where a note starts, when a lane alone draws it. */
  private selectorOf(trackId: string, rack: DocNode, clip: DocNode): Parameters<NoteRoute>[1] {
    const { doc } = this.scope.ctx.client
    const target = `${rack.id}:${parameterNames(rack)?.indexOf(SELECTOR)}`
    const aims = ({ props }: DocNode): boolean => props.target === target
    const start = render.arrangementStart(clip)
    const points = render.curvePoints(doc.children(trackId, 'lane').find(aims)?.props.points)
    if (start === undefined || points.length === 0 || render.envelopesOf(doc, clip.id).some(aims))
      return undefined
    return (note) => render.valueAt(points, start + note.start)
  }

  private whyNot(
    notes: readonly ExactNote[],
    chokes: readonly number[],
    latest: number,
  ): string | undefined {
    const { model } = this.scope
    const lasting = notes.filter(({ duration }) => duration > 0)
    if (chokes.length > 0 && !model.chokePulses()) return CHOKE_WHY
    if (notes.some(({ start, duration }) => start + duration > latest)) return TAIL_WHY
    if (render.settled(lasting, 'clip').met) return render.MEET_WHY
    return lasting.length < notes.length && !model.noLengthNotes()
      ? render.NO_LENGTH_WHY
      : undefined
  }

  private workOf(
    trackId: string,
    plugin: ChainPlugin,
    { one, step }: ClipStep,
    exact: ClipExact,
    chokes: number[],
  ): NoteWork {
    const { ctx, model } = this.scope
    const { startBeat, grid, ctls, notes, steady, mpe } = exact
    const pulses = [...new Set(chokes)]
      .sort((a, b) => a - b)
      .map((beat) => ({ ch: 0, ctl: ALL_SOUND_OFF, beat, value: 0 }))
    return {
      trackId,
      deviceId: plugin.deviceId,
      used: [plugin],
      one,
      sig: step.sig,
      tempo: model.liveRendersOf(ctx.client.doc, trackId).timing.tempo,
      startBeat,
      exact: { grid, params: jobParams(exact.params, [plugin]), ctls, notes, pulses, steady, mpe },
    }
  }
}
