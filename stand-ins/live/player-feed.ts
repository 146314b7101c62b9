// Plays the Set to its Players: the Arrangement, until a track plays a Session clip. An audio clip is one
// low note.
import { listOf } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import { TAP_RATE } from '../player/index.ts'
import type { Played, SongNote, Voice } from '../player/index.ts'
import { LaunchRecorder } from './launch-recorder.ts'
import type { Playing } from './launch-recorder.ts'
import type { Live } from './live.ts'
import type { LiveObject } from './set/objects.ts'
import type { Launch, UiState } from './set/ui-state.ts'
import type { Player } from './script/add-ons.ts'
import { TrackSound } from './track-sound.ts'

const CHUNK_MS = 500
const AUDIO_PITCH = 57
/** Launches wait for the next bar. */
const BAR = 4
/** What a freeze renders after each pass. */
const RING_BEATS = 2
const SAME_BEAT = 1e-9

/** Of a clip in the Arrangement: from and to which of its beats it plays, and how far into the clip that begins. */
interface Pass {
  from: number
  to: number
  into: number
}

/** From the start marker to the clip's end, with a loop again and again. */
function passesOf(clip: LiveObject): Pass[] {
  const { looping, loopStart, loopEnd, startMarker } = clip.props
  const length = lengthOf(clip)
  const passes: Pass[] = []
  for (let [into, from] = [0, Number(startMarker ?? 0)]; into < length - SAME_BEAT;) {
    const end = looping && from < Number(loopEnd) ? Number(loopEnd) : Infinity
    const to = Math.min(end, from + length - into)
    passes.push({ from, to, into })
    into += to - from
    from = Number(loopStart)
  }
  return passes
}

const notesIn = ({ from, to, into }: Pass, notes: readonly SongNote[], at: number): SongNote[] =>
  notes
    .filter(({ start }) => start >= from - SAME_BEAT && start < to - SAME_BEAT)
    .map((note) => ({
      ...note,
      start: at + into + note.start - from,
      duration: Math.min(note.duration, to - note.start),
    }))

export class PlayerFeed {
  private readonly live: Live
  private readonly sound: TrackSound
  private run: UiState['playRun'] = null
  /** The frames of the run that the Players have heard. */
  private heard = 0
  private timer: Cancel | undefined
  /** By track: the Session clip that plays since a beat, or null once it was stopped. */
  readonly launched = new Map<string, Playing | null>()
  private readonly recorder: LaunchRecorder
  /** By track: the launch that waits for its bar. */
  private readonly waiting = new Map<
    string,
    { clip: LiveObject | null; at: number; cancel: Cancel }
  >()
  private waitingRun: UiState['playRun'] = null

  constructor(live: Live) {
    this.live = live
    this.sound = new TrackSound(live)
    this.recorder = new LaunchRecorder(live)
  }

  /** The transport, or the list of Players, may have changed. */
  update(): void {
    const { set, addOns, clock } = this.live
    this.recorder.update(this.launched)
    if (set.ui.playRun !== this.waitingRun) this.waitAnew()
    const run = addOns.players.length > 0 ? set.ui.playRun : null
    if (run === this.run) return
    this.flush(true)
    this.stop()
    this.run = run
    this.heard = this.framesSoFar()
    if (run) this.timer = clock.every(CHUNK_MS, () => this.flush(false), true)
  }

  launch(what: Launch['what'], id: string | undefined): void {
    const { tree } = this.live.set
    if (what === 'clip') {
      const clip = this.live.set.get(id ?? '', 'clip')
      return this.startSoon(clip.parent!, clip)
    }
    if (what === 'stop') return this.startSoon(id!, null)
    for (const trackId of tree.order('tracks')) {
      const clip = tree.children(trackId, 'clip').find(({ props }) => props.scene === id) ?? null
      const keeps = what === 'scene' && listOf(tree.get(trackId)!.props.noStop).includes(id)
      if (clip || !keeps) this.startSoon(trackId, what === 'scene' ? clip : null)
    }
  }

  backToArrangement(): void {
    for (const { cancel } of this.waiting.values()) cancel()
    this.waiting.clear()
    this.flush(false)
    for (const [trackId, session] of this.launched) {
      this.recorder.ended(session, this.live.set.ui.position)
      this.tellOfArrangement(trackId, false)
    }
    this.launched.clear()
  }

  /** The Arrangement, then each Session clip in the order of the scenes. */
  freeze(trackId: string): void {
    const { set, addOns, playerHost, clock } = this.live
    const tempo = set.song.props.tempo as number
    const clips = set.tree.children(trackId, 'clip')
    type Pass = (player: Player) => Played
    const pass = (notes: SongNote[], beats: number): Pass => {
      const frames = Math.round(((beats + RING_BEATS) * 60 * TAP_RATE) / tempo)
      const wall = clock.now()
      return (player) => {
        const voices = this.sound.onTrack(trackId, notes, player)
        return { voices, beat: 0, tempo, wall, frames }
      }
    }
    const ends = clips
      .filter(inArrangement)
      .map((clip) => (clip.props.start as number) + lengthOf(clip))
    const passes = ends.length > 0 ? [pass(this.notesOn(trackId), Math.max(...ends))] : []
    for (const scene of set.tree.children(set.song.id, 'scene')) {
      const clip = clips.find(({ props }) => props.scene === scene.id)
      if (!clip) continue
      const starts = clip.props.looping ? [0, lengthOf(clip)] : [0]
      passes.push(
        pass(
          starts.flatMap((at) => this.notesOf(clip, at)),
          starts.length * lengthOf(clip),
        ),
      )
    }
    for (const player of addOns.players)
      if (player.id === trackId)
        playerHost.recorderOf(player.link)?.render(passes.map((one) => one(player)))
  }

  stop(): void {
    this.timer?.()
    this.run = null
  }

  /** At the next bar, unless another launch takes its place. */
  private startSoon(trackId: string, clip: LiveObject | null, at = this.nextBar()): void {
    const { set, clock } = this.live
    this.waiting.get(trackId)?.cancel()
    this.waiting.delete(trackId)
    const ms = ((at - set.ui.position) * 60_000) / (set.song.props.tempo as number)
    const begin = (): void => {
      this.waiting.delete(trackId)
      this.begin(trackId, clip && { clip, at })
    }
    if (ms <= 0) begin()
    else this.waiting.set(trackId, { clip, at, cancel: clock.after(ms, begin, true) })
  }

  /** The playhead was moved. What it has passed waits for another bar. */
  private waitAnew(): void {
    const { ui } = this.live.set
    this.waitingRun = ui.playRun
    // Each of them is put into the map again.
    for (const [trackId, { clip, at }] of Array.from(this.waiting))
      this.startSoon(trackId, clip, at < ui.position || at > ui.position + BAR ? undefined : at)
  }

  private nextBar(): number {
    return Math.ceil(this.live.set.ui.position / BAR - 1e-6) * BAR
  }

  private begin(trackId: string, session: Playing | null): void {
    const { set, addOns, playerHost, clock } = this.live
    this.flush(false)
    this.recorder.ended(this.launched.get(trackId), session?.at)
    this.launched.set(trackId, session)
    this.tellOfArrangement(trackId, true)
    const slot = session ? set.tree.order('scenes').indexOf(session.clip.props.scene as string) : -1
    for (const { id, link } of addOns.players)
      if (id === trackId)
        playerHost.recorderOf(link)?.logLaunch(clock.now(), slot, session?.at ?? '-')
  }

  private tellOfArrangement(trackId: string, isOff: boolean): void {
    const { set, habits } = this.live
    const track = set.tree.get(trackId)
    if (track && habits.has('arrangementOff'))
      set.edit('live', '', () => set.tree.set(track, '_arrOff', isOff))
  }

  private framesSoFar(): number {
    return this.run ? Math.floor(((this.live.clock.now() - this.run.t) / 1000) * TAP_RATE) : 0
  }

  /** Gives the Players what has been played since the last time. */
  flush(stops: boolean): void {
    if (!this.run) return
    const { addOns, playerHost, set } = this.live
    const { at, t, tempo } = this.run
    const seconds = this.heard / TAP_RATE
    const frames = this.framesSoFar() - this.heard
    this.heard += frames
    const stretch = {
      beat: at + (seconds * tempo) / 60,
      tempo,
      wall: t + seconds * 1000,
      frames,
    }
    for (const player of addOns.players) {
      const recorder = playerHost.recorderOf(player.link)
      if (player.kind === 'instrument') recorder?.logNotes(this.notesOn(player.id), stretch, stops)
      else if (recorder?.isArmed) {
        const session = this.launched.get(player.id)
        if (session !== undefined && !recorder.hasLog)
          recorder.logLaunch(
            stretch.wall,
            session ? set.tree.order('scenes').indexOf(session.clip.props.scene as string) : -1,
            session?.at ?? '-',
          )
        recorder.record({ ...stretch, voices: this.heardBy(player) })
      }
    }
  }

  private heardBy(player: Player): Voice[] {
    const { tree, song } = this.live.set
    const owner = tree.get(player.id)
    if (owner?.type === 'track' && owner.props.kind !== 'group')
      return this.sound.onTrack(player.id, this.notesOn(player.id), player)
    const tracks = tree.children(song.id, 'track').filter(({ props }) => props.kind !== 'group')
    const arriving = tracks.flatMap(({ id }) => this.sound.onTrack(id, this.notesOn(id)))
    return this.sound.through(player.id, arriving, player)
  }

  private notesOn(trackId: string): SongNote[] {
    const session = this.launched.get(trackId)
    if (session) return this.roundsOf(session)
    const clips =
      session === null ? [] : this.live.set.tree.children(trackId, 'clip').filter(inArrangement)
    return clips.flatMap((clip) => this.notesOf(clip, clip.props.start as number))
  }

  private roundsOf({ clip, at }: { clip: LiveObject; at: number }): SongNote[] {
    const rounds = clip.props.looping ? (this.live.set.ui.position - at) / lengthOf(clip) + 1 : 1
    return Array.from({ length: Math.ceil(rounds) }, (_, i) => at + i * lengthOf(clip)).flatMap(
      (start) => this.notesOf(clip, start),
    )
  }

  private notesOf(clip: LiveObject, at: number): SongNote[] {
    if (clip.props.kind === 'audio')
      return [{ pitch: AUDIO_PITCH, start: at, duration: lengthOf(clip), velocity: 100 }]
    const notes = this.live.set.tree.children(clip.id, 'note').map(({ props }) => ({
      pitch: props.pitch as number,
      start: props.start as number,
      duration: props.duration as number,
      velocity: props.velocity as number,
    }))
    if (!inArrangement(clip)) return notes.map((note) => ({ ...note, start: at + note.start }))
    return notes.length === 0 ? [] : passesOf(clip).flatMap((pass) => notesIn(pass, notes, at))
  }
}

const inArrangement = ({ props }: LiveObject): boolean =>
  props.view === 'arrangement' && props.take == null && props.muted !== true

const lengthOf = ({ props }: LiveObject): number =>
  (props.length ?? (props.loopEnd as number) - (props.loopStart as number)) as number
