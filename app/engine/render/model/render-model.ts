// The steps and signatures of a session's tracks, as the workers ask for them after every edit. Only
// what the edit touched is computed again: a track's result is kept while its subtree and the song's
// time stay the same, and within a track that changed, each clip's is.
//
// Results are shared between callers, who must not change them.
import { setImmediate as nextTurn } from 'node:timers/promises'
import { isArrangementClip } from '@vantoro/core'
import type { Doc, DocNode } from '@vantoro/core'
import { deviceName } from '../../context/index.ts'
import { shortDigest } from '../base/digests.ts'
import { arrangementStart, isTake, targetOf } from '../base/nodes.ts'
import { liveChainOf } from '../chains/live-chain.ts'
import { busKindOf, chainOf } from '../chains/render-chain.ts'
import type { ChainPlugin } from '../chains/types.ts'
import { isUnitOff } from '../chains/units.ts'
import { midiSourceOf, movedWhy, pluginReasons } from '../curves/inexact.ts'
import { knobCurves } from '../curves/knob-curves.ts'
import type { EffectExact, InexactReason, InnerTargets, SongTime } from '../curves/types.ts'
import { midiEffectsWay } from '../effects/effects-way.ts'
import type { ClipPlayback, NoteWay } from '../notes/types.ts'
import { busFeedTracks, feederText, makeBusFeed, pieceOf } from '../steps/bus-feed.ts'
import type { Feeder, Piece } from '../steps/bus-feed.ts'
import { busSongOf, liveClipRendersOf } from '../steps/capture-steps.ts'
import { clipExactOf } from '../steps/clip-exact.ts'
import type { ExactSource } from '../steps/clip-exact.ts'
import { capturePool } from '../steps/clip-keys.ts'
import { clipRendersOf } from '../steps/render-steps.ts'
import type {
  BusFeed,
  CaptureRef,
  ClipExact,
  ClipRenders,
  LiveClipRenders,
  LiveRenders,
  TrackRenders,
} from '../steps/types.ts'
import type { Anchor } from '../tempo/types.ts'
import { NodeCache } from './node-cache.ts'
import { SongReader, checksumsOf } from './song-facts.ts'
import type { SongFacts } from './song-facts.ts'

type Plugins = readonly ChainPlugin[]

/** Some 25 ms of work. */
const CLIPS_PER_TURN = 20
const TURN_OVER = new Error('the other clips have a turn of their own')

export class RenderModel {
  private readonly isWindows: boolean
  private readonly song = new SongReader()
  private readonly trackRenders = new NodeCache<TrackRenders>()
  private readonly clipRenders = new NodeCache<ClipRenders | undefined>()
  private readonly liveRenders = new NodeCache<LiveRenders>()
  private readonly liveClips = new NodeCache<LiveClipRenders | undefined>()
  private readonly feeds = new NodeCache<BusFeed>()
  private readonly feeders = new NodeCache<Feeder>()
  private readonly pieces = new NodeCache<Piece | undefined>()
  private readonly captures = new NodeCache<[string, CaptureRef][]>()
  /** So many more may be computed in this turn. */
  private clipsLeft = Infinity
  private allCaptures: { checksum: string; pool: ReadonlyMap<string, CaptureRef> } | undefined

  constructor(platform: NodeJS.Platform) {
    this.isWindows = platform === 'win32'
  }

  // ---- what this computer's render program can do ----

  /** It can switch a plug-in on and off along a curve. */
  powerCurves(): boolean {
    return this.isWindows
  }

  /** It can send the controller pulses that choke a pad. */
  chokePulses(): boolean {
    return this.isWindows
  }

  /** It can play notes that last no time. */
  noLengthNotes(): boolean {
    return this.isWindows
  }

  // ---- time ----

  songTimeOf(doc: Doc): SongTime {
    return this.song.factsOf(doc).songTime
  }

  tempoAnchors(song: SongTime, start: number, grid: number, span: number, max?: number): Anchor[] {
    return this.song.planOf(song).anchors(start, grid, span, max)
  }

  /**
   * Has the tracks' results ready for a pass that asks for them all. After a tempo change that is every
   * clip of the song, so it is spread over turns. False when the song's time changed again meanwhile:
   * the pass should leave the work to the one that this change brings.
   */
  async prepare(
    results: 'rendersOf' | 'liveRendersOf',
    source: { readonly doc: Doc },
    trackIds: readonly string[],
  ): Promise<boolean> {
    const left = new Set(trackIds)
    while (left.size > 0) {
      const { captureKey } = this.song.factsOf(source.doc)
      this.clipsLeft = CLIPS_PER_TURN
      try {
        for (const id of left) {
          this[results](source.doc, id)
          left.delete(id)
        }
      } catch (error) {
        if (error !== TURN_OVER) throw error
      } finally {
        this.clipsLeft = Infinity
      }
      if (left.size > 0) await nextTurn()
      if (this.song.factsOf(source.doc).captureKey !== captureKey) return false
    }
    return true
  }

  // ---- renders ----

  rendersOf(doc: Doc, trackId: string): TrackRenders {
    const facts = this.song.factsOf(doc)
    const midiSource = midiSourceOf(doc, trackId, facts.tracks)
    const context = [facts.renderKey, midiSource, ...facts.moved].join('|')
    return this.trackRenders.get(
      doc,
      trackId,
      context,
      () => this.makeRenders(facts, trackId),
      ({ chain, clips }) =>
        holdsClips(doc, clips) && (chain.kind !== 'ok' || chain.rest.every((n) => holds(doc, n))),
    )
  }

  /** Why the chain can't be rendered exactly from its track's notes. */
  chainInexact(
    doc: Doc,
    trackId: string,
    plugins: Plugins,
    powerCurves = this.powerCurves(),
  ): InexactReason[] {
    const { way, before } = wayBefore(doc, trackId, plugins)
    const { moved } = this.song.factsOf(doc)
    const effects = before.filter(({ id, props }) => moved.has(id) && props.kind === 'midi_effect')
    const reasons = [
      way,
      ...effects.map((effect) => movedWhy(deviceName(effect, 'a MIDI effect'))),
      midiSourceOf(doc, trackId),
    ].filter((why) => typeof why === 'string')
    const own = pluginReasons(doc, plugins, moved, powerCurves)
    return [...reasons.map((why) => ({ index: 0, why })), ...own]
  }

  /** Why the plug-ins can't be rendered exactly, whatever goes into them. */
  pluginsInexact(doc: Doc, _trackId: string, plugins: Plugins): InexactReason[] {
    return pluginReasons(doc, plugins, this.song.factsOf(doc).moved, this.powerCurves())
  }

  /** The knob curves of effects over a clip. `own` replaces the plug-ins' own reasons. */
  effectExactOf(
    doc: Doc,
    trackId: string,
    plugins: Plugins,
    clip: DocNode,
    playback: ClipPlayback,
    songTime: SongTime,
    own?: readonly InexactReason[],
    inner?: InnerTargets,
  ): EffectExact {
    const inexact = [...(own ?? this.pluginsInexact(doc, trackId, plugins))]
    const source = { doc, trackId, plugins, songTime, inner, powerCurves: this.powerCurves() }
    const { startBeat, params } = knobCurves(source, clip, playback, inexact)
    const steady = songTime.tempoMap !== undefined && !isArrangementClip(clip)
    return { startBeat, params, inexact, steady }
  }

  /** For plug-ins that aren't a track's render chain: the clip's own notes, through no MIDI effect. */
  clipExacts(
    doc: Doc,
    trackId: string,
    plugins: Plugins,
    reasons: readonly InexactReason[],
    inner?: InnerTargets,
  ): (clip: DocNode, playback: ClipPlayback) => ClipExact {
    const { songTime, plan } = this.song.factsOf(doc)
    const trackGrid = trackGridOf(doc.children(trackId, 'clip'))
    const can = { powerCurves: this.powerCurves(), noLengthNotes: this.noLengthNotes() }
    const source = { doc, trackId, plugins, songTime, plan, reasons, trackGrid, inner, ...can }
    return (clip, playback) => clipExactOf({ ...source, way: undefined }, clip, playback)
  }

  unitOff(doc: Doc, unitId: string): boolean {
    return isUnitOff(doc, unitId, this.powerCurves())
  }

  private makeRenders(facts: SongFacts, trackId: string): TrackRenders {
    const { doc, timing, songTime, plan } = facts
    const chain = chainOf(doc, trackId)
    if (chain.kind !== 'ok') return { chain, timing, clips: [] }
    const { plugins } = chain
    const { way, devices } = wayBefore(doc, trackId, plugins)
    const clips = doc.children(trackId, 'clip')
    const source: ExactSource = {
      doc,
      trackId,
      plugins,
      songTime,
      plan,
      reasons: this.chainInexact(doc, trackId, plugins),
      trackGrid: trackGridOf(clips),
      way: typeof way === 'string' ? undefined : way,
      powerCurves: this.powerCurves(),
      noLengthNotes: this.noLengthNotes(),
    }
    const elsewhere: ExactSource = {
      ...source,
      reasons: this.chainInexact(doc, trackId, plugins, !source.powerCurves),
      powerCurves: !source.powerCurves,
      noLengthNotes: !source.noLengthNotes,
    }
    const heard = devices.slice(0, devices.length - chain.rest.length)
    const context = shortDigest([
      facts.renderKey,
      source.reasons,
      source.trackGrid,
      drivenState(doc, trackId, heard),
    ])
    const make = (clip: DocNode): ClipRenders | undefined =>
      clipRendersOf(source, timing, clip, elsewhere)
    return { chain, timing, clips: this.recordsOf(doc, clips, this.clipRenders, context, make) }
  }

  // ---- captures ----

  liveRendersOf(doc: Doc, trackId: string): LiveRenders {
    const facts = this.song.factsOf(doc)
    // Any edit of the song may change what a bus hears.
    const isBus = busKindOf(doc, trackId) !== undefined
    return this.liveRenders.get(
      doc,
      trackId,
      isBus ? facts.checksum : facts.captureKey,
      () => this.makeLiveRenders(facts, trackId),
      ({ clips }) => isBus || holdsClips(doc, clips),
    )
  }

  /** Undefined for a node that isn't a bus. */
  busFeedOf(doc: Doc, busId: string): BusFeed | undefined {
    const kind = busKindOf(doc, busId)
    if (!kind) return undefined
    const { checksum, songTime } = this.song.factsOf(doc)
    return this.feeds.get(doc, busId, checksum, () => {
      const feeders = busFeedTracks(doc, busId).map((node) => this.feederOf(doc, node))
      return makeBusFeed(doc, kind, songTime, feeders)
    })
  }

  /** The captures of all clips, by signature. */
  sessionCaptures(doc: Doc): ReadonlyMap<string, CaptureRef> {
    const { checksum, tracks } = this.song.factsOf(doc)
    if (this.allCaptures?.checksum === checksum) return this.allCaptures.pool
    const entries = tracks.flatMap(({ id }) =>
      this.captures.get(doc, id, '', () =>
        doc.children(id, 'clip').flatMap((clip) => [...capturePool(clip)]),
      ),
    )
    this.allCaptures = { checksum, pool: new Map(entries) }
    return this.allCaptures.pool
  }

  private makeLiveRenders(facts: SongFacts, trackId: string): LiveRenders {
    const { doc, timing, songTime } = facts
    const chain = liveChainOf(doc, trackId)
    if (chain.kind !== 'ok') return { chain, timing, clips: [] }
    const feed = this.busFeedOf(doc, trackId)
    if (feed) {
      const song = busSongOf(doc, chain, feed)
      return { chain, timing, clips: song ? [song] : [] }
    }
    const devices = doc.children(trackId, 'device')
    const context = shortDigest([facts.captureKey, drivenState(doc, trackId, devices)])
    const make = (clip: DocNode): LiveClipRenders | undefined =>
      liveClipRendersOf({ doc, chain, timing, songTime }, clip)
    const clips = doc.children(trackId, 'clip')
    return { chain, timing, clips: this.recordsOf(doc, clips, this.liveClips, context, make) }
  }

  private recordsOf<R extends { clip: DocNode }>(
    doc: Doc,
    clips: readonly DocNode[],
    cache: NodeCache<R | undefined>,
    context: string,
    make: (clip: DocNode) => R | undefined,
  ): R[] {
    return clips.flatMap((clip) => {
      const record = cache.get(doc, clip.id, context, () => {
        if (this.clipsLeft-- <= 0) throw TURN_OVER
        return make(clip)
      })
      if (!record) return []
      return [record.clip === clip ? record : { ...record, clip }]
    })
  }

  private feederOf(doc: Doc, node: DocNode): Feeder {
    return this.feeders.get(doc, node.id, '', () => ({
      text: feederText(doc, node),
      pieces: (busKindOf(doc, node.id) ? [] : doc.children(node.id, 'clip')).flatMap(
        (clip) => this.pieces.get(doc, clip.id, '', () => pieceOf(doc, clip)) ?? [],
      ),
    }))
  }
}

// A result may outlive the document whose nodes it names, and those may have changed there since.
const holds = (doc: Doc, node: DocNode): boolean => doc.get(node.id) === node

const holdsClips = (doc: Doc, records: readonly { clip: DocNode }[]): boolean =>
  records.every(({ clip }) => holds(doc, clip))

/** All of a track that its clips' steps read through these devices: not its mixer, nor its name. */
function drivenState(doc: Doc, trackId: string, devices: readonly DocNode[]): unknown[] {
  const lanes = doc
    .children(trackId, 'lane')
    .filter((lane) => devices.some(({ id }) => targetOf(lane).startsWith(`${id}:`)))
  const { tuned, kind } = doc.get(trackId)?.props ?? {}
  return [tuned, kind, checksumsOf(doc, [...devices, ...lanes])]
}

function wayBefore(
  doc: Doc,
  trackId: string,
  plugins: Plugins,
): { way: NoteWay | string | undefined; devices: DocNode[]; before: DocNode[] } {
  const devices = doc.children(trackId, 'device')
  const first = devices.findIndex(({ id }) => id === plugins[0]?.deviceId)
  const before = devices.slice(0, Math.max(0, first))
  return { way: midiEffectsWay(doc, devices, first), devices, before }
}

/** Live's blocks are taken to start where the track first plays. */
function trackGridOf(clips: readonly DocNode[]): number | undefined {
  const starts = clips.flatMap((clip) => (isTake(clip) ? [] : (arrangementStart(clip) ?? [])))
  return starts.length > 0 ? starts.reduce((a, b) => Math.min(a, b)) : undefined
}
