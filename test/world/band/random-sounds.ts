// Three people play one song, and each of them lacks another of its plug-ins. They edit it, pick patches, leave,
// come back and lose their render program. Once all is quiet, everyone must hear each clip as those who have
// the plug-in do.
import { deepEqual } from 'node:assert/strict'
import { existsSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pause, textOf } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { isRackClass } from '../../../app/engine/live/index.ts'
import { innerSoundsOf } from '../../../app/engine/render/index.ts'
import {
  NOTE_LEVEL,
  amplitudeAt,
  gainOf,
  overtoneOf,
  readWav,
  timbreOf,
} from '../../../stand-ins/render/index.ts'
import { unlessRefused } from './actions.ts'
import { band } from './band.ts'
import type { Band } from './band.ts'
import { isOnMac } from './macs.ts'
import type { Musician } from './musician.ts'
import { assertToldOnce, decideConflicts } from './random-band.ts'

const NAMES = ['ann', 'ben', 'cat']
const PLUGINS = ['Nova', 'Comb', 'Hall']
const SAMPLER = 'Nova'
const PATCHES = 5
/** What is loaded, and the plug-in that it is, or that is in it. */
type Loaded = Omit<Parameters<Musician['do']['load']>[0], 'track'> & { name?: string }

const NOVA: Loaded = { device: 'Nova', plugin: true, kind: 'instrument', name: 'Nova' }
const INNER_NOVA = { className: 'PluginDevice', name: 'Nova', kind: 'instrument' }
const effect = (name: string): Loaded => ({ device: name, plugin: true, name })

/**
 * Of the tracks. Live's own devices stand between plug-ins, so that some sounds can be made only from
 * recordings. The main track has one more Hall.
 */
const CHAINS: Loaded[][] = [
  [NOVA, effect('Hall')],
  [NOVA, { device: 'Reverb' }, effect('Comb')],
  [{ device: 'Echoes', max: { className: 'MxDeviceMidiEffect' } }, NOVA],
  [{ device: 'Operator' }, effect('Comb'), { device: 'Reverb' }, effect('Hall')],
  [
    { device: 'Instrument Rack', chains: [{ name: 'A', devices: [INNER_NOVA] }], name: 'Nova' },
    effect('Comb'),
  ],
]

/** Each track has every fifth stretch of the song to itself, so that the main track plays one note at a time. */
const STRETCH_BEATS = 8
const STRETCHES = 3 * CHAINS.length
/** Of the notes in a clip, in beats: so far apart that none rings into the next. */
const NOTE_DISTANCE = 1.25
const NOTE_LENGTH = 0.25
/** A plug-in's echo comes later. */
const LISTEN_S = 0.09
const SECONDS_A_BEAT = 0.5
const QUIET = '5 min'
const HOURS = 2

type LiveObject = ReturnType<Musician['live']['set']['get']>

class Song {
  private readonly group: Band
  /** People also pick patches that read their own samples. */
  private readonly withSamples: boolean
  samplesWereOut = false
  /** In the document. */
  private readonly tracks: string[] = []
  private readonly fromMac = new Set<string>()

  constructor(group: Band, withSamples: boolean) {
    this.group = group
    this.withSamples = withSamples
  }

  async write(): Promise<void> {
    const { musicians, settle } = this.group
    for (const chain of CHAINS) {
      const author = musicians.find(({ live }) =>
        chain.every(({ name }) => !name || live.rig.plugins.includes(name)),
      )!
      const track = await author.do.addTracks({})
      for (const device of chain) await author.do.load({ track, ...device })
      await settle(2)
      this.tracks.push(author.session.sync.ids.toDoc(track))
      if (isOnMac(author)) this.fromMac.add(this.tracks.at(-1)!)
      for (const turn of [0, 1]) await this.addClip(author, this.tracks.length - 1, turn)
    }
    const hasHall = musicians.find(({ live }) => live.rig.plugins.includes('Hall'))!
    await hasHall.do.load({ track: 'master', device: 'Hall', plugin: true })
    if (isOnMac(hasHall)) this.fromMac.add('master')
  }

  /** One thing that somebody does to the song. */
  async work(musician: Musician): Promise<void> {
    const { random, musicians } = this.group
    const { live, do: hand } = musician
    const { tree } = live.set
    const place = random.int(this.tracks.length)
    const track = musician.session.sync.ids.toLive(this.tracks[place]!)
    const clips = tree.children(track, 'clip')
    const clip = clips.length > 0 ? random.pick(clips).id : '?'
    const notes = tree.children(clip, 'note')
    const own = pluginsOn(musician, track).filter(({ name }) => live.rig.plugins.includes(name))
    const actions: Record<string, () => unknown> = {
      tune: () =>
        notes.length > 0 &&
        hand.set({ id: random.pick(notes).id, props: { pitch: this.anyPitch() } }),
      addNote: () => {
        // Each has a place of their own: of two notes that sound at once, neither can be measured.
        const start = NOTE_DISTANCE * (1 + musicians.indexOf(musician))
        return notes.length === 1 && hand.notes({ clip, add: [{ props: this.note(start) }] })
      },
      addClip: () => this.addClip(musician, place, random.int(3)),
      move: () => this.moveClip(musician, place, random.int(3), clip),
      mute: () => hand.set({ id: clip, props: { muted: random.chance(0.3) } }),
      undo: () => musician.session.undo[random.chance(0.6) ? 'undoStep' : 'redoStep'](),
      erase: () => clips.length > 2 && hand.erase({ id: clip }),
      patch: () => own.length > 0 && this.pickPatch(musician, random.pick(own)),
      power: () => own.length > 0 && this.drawPower(musician, track, random.pick(own).at.id),
      play: () => this.play(musician, random.int(STRETCHES) * STRETCH_BEATS, random.int(20_000)),
      playAlong: () => this.playAlong(musician, track),
    }
    const [name, action] = random.pick(Object.entries(actions))
    musician.computer.log.debug('does', { action: name, track, clip })
    await unlessRefused(action)
  }

  /** Where people have samples of their own, they go on choosing among them without the app. */
  workAtHome(musician: Musician): (() => Promise<void>) | undefined {
    if (!this.withSamples) return undefined
    const { live, session } = musician
    const samplers = this.tracks
      .flatMap((track) => pluginsOn(musician, session.sync.ids.toLive(track)))
      .filter(({ name }) => name === SAMPLER && live.rig.plugins.includes(name))
    return async () => {
      for (const sampler of samplers)
        if (this.group.random.chance(0.5))
          await unlessRefused(() => this.pickPatch(musician, sampler))
    }
  }

  async play({ do: hand }: Musician, at: number, ms: number): Promise<void> {
    await hand.play({ at })
    await pause(this.group.clock, ms)
    await hand.stop()
  }

  /** All of it. */
  async playThrough(musician: Musician): Promise<void> {
    await this.play(musician, 0, (STRETCHES + 1) * STRETCH_BEATS * SECONDS_A_BEAT * 1000)
  }

  /** What someone hears otherwise than it is. */
  wrongFor(musician: Musician): string[] {
    const { live, name } = musician
    return this.tracks.flatMap((track, place) => {
      const hasSampler = CHAINS[place]!.some((one) => one.name === SAMPLER)
      const isSampled = hasSampler && this.playsSamples(track)
      // What is rendered while the samples' drive is out stays silent.
      if (isSampled && this.samplesWereOut) return []
      const id = musician.session.sync.ids.toLive(track)
      const lacked = this.lackedBy(musician, place)
      const ends = [
        ...(lacked >= 0 && this.hasSounds(track, lacked)
          ? [{ on: id, tone: this.toneAfter(place, lacked) }]
          : []),
        ...(this.hearsMain(musician, place)
          ? [{ on: 'master', tone: this.toneOnMain(place) }]
          : []),
      ]
      // Live doesn't play a take lane.
      const clips = live.set.tree
        .children(id, 'clip')
        .filter(({ props }) => props.muted !== true && !props.take)
      return clips.flatMap((clip) => {
        const notes = live.set.tree.children(clip.id, 'note')
        const start = clip.props.start as number
        return ends.flatMap(({ on, tone }) => {
          const [heard, expected] = [heardAt(musician, on, start, notes), levelsOf(notes, tone)]
          // What is made from a recording on a Mac has the patches of that Live, which keeps its own.
          const isRecorded =
            on === 'master' || CHAINS[place]!.slice(1, lacked).some((one) => !one.name)
          // The colour of a sampler follows what is in its samples.
          const hasOnlyToSound = isSampled || (isRecorded && isOnMac(musician))
          const isSame = (level: number, i: number): boolean =>
            hasOnlyToSound
              ? i % 2 === 1 || level > NOTE_LEVEL / 50
              : Math.abs(level - expected[i]!) < NOTE_LEVEL / 50
          if (heard?.every(isSame)) return []
          const where = on === id ? `track ${place}` : 'the main track'
          return `${name}, ${where}, beat ${start}: heard ${short(heard)}, not ${short(expected)}`
        })
      })
    })
  }

  /** The first such device on a track, or -1. On a Mac, a collaborator's rack lacks its synth for anyone. */
  private lackedBy(musician: Musician, place: number): number {
    const chain = CHAINS[place]!
    const { plugins } = musician.live.rig
    const lacked = chain.findIndex(({ name }) => name && !plugins.includes(name))
    const isMade = isOnMac(musician) && !this.fromMac.has(this.tracks[place]!)
    return lacked < 0 && isMade ? chain.findIndex(({ chains }) => chains) : lacked
  }

  /** What is loaded on a Mac comes without its sound, until somebody with the helper picks another. */
  private hasSounds(track: string, last = Infinity): boolean {
    const { doc } = this.group.musicians[0]!.session.client
    const devices = doc.children(track, 'device').slice(0, last + 1)
    const isWhole = (device: DocNode): boolean => {
      const { className, pluginState } = device.props
      if (isRackClass(className)) return innerSoundsOf(device).length > 0
      return className !== 'PluginDevice' || Boolean(pluginState)
    }
    return !this.fromMac.has(track) || devices.every(isWhole)
  }

  /** They have a stand-in there, which needs all that their Live plays into it. */
  private hearsMain(musician: Musician, place: number): boolean {
    const { live, problems } = musician
    return (
      !live.rig.plugins.includes('Hall') &&
      !(isOnMac(musician) && problems.some(({ code }) => code === 'empty_device')) &&
      [this.tracks[place]!, 'master'].every((track) => this.hasSounds(track)) &&
      this.tracks.every((track, i) => this.hasSounds(track, this.lackedBy(musician, i)))
    )
  }

  /** Up to a device, as the Lives of those who have the plug-ins play it. */
  private toneAfter(place: number, last: number): Tone {
    const tone = { overtone: 0, gain: 1 }
    for (const { name } of CHAINS[place]!.slice(0, last + 1)) {
      if (!name) continue
      const timbre = this.timbreOn(this.tracks[place]!, name)
      if (name === 'Nova') tone.overtone = overtoneOf(timbre)
      else tone.gain *= gainOf(timbre)
    }
    return tone
  }

  private toneOnMain(place: number): Tone {
    const { overtone, gain } = this.toneAfter(place, Infinity)
    return { overtone, gain: gain * gainOf(this.timbreOn('master', 'Hall')) }
  }

  private timbreOn(track: string, name: string): number {
    const [sound] = this.soundsOn(track, name)
    return timbreOf(name, Buffer.from(sound!))
  }

  /** In the Lives of those who have the plug-in. */
  private soundsOn(track: string, name: string): Uint8Array[] {
    const { musicians } = this.group
    // A Mac's Live keeps the sound that the plug-in had first.
    const owners = musicians
      .filter(({ live }) => live.rig.plugins.includes(name))
      .sort((a, b) => Number(isOnMac(a)) - Number(isOnMac(b)))
    return owners.flatMap((owner) =>
      pluginsOn(owner, owner.session.sync.ids.toLive(track)).flatMap((one) =>
        one.name === name ? one.sound : [],
      ),
    )
  }

  /** It stays in the Live of whoever has those samples, while the others' may do without. */
  private playsSamples(track: string): boolean {
    const sounds = this.soundsOn(track, SAMPLER)
    if (sounds.length === 0) throw new Error(`${SAMPLER} on ${track} has left everybody's Live`)
    return sounds.some((sound) => Buffer.from(sound).includes('sample="'))
  }

  private async addClip(musician: Musician, place: number, turn: number): Promise<void> {
    const [track, start] = this.placeFor(musician, place, turn)
    if (start === undefined) return
    const props = { view: 'arrangement', start, length: 4 }
    await musician.do.addClips({ track, props, notes: [this.note(0)] })
  }

  private async moveClip(musician: Musician, place: number, turn: number, id: string) {
    const [, start] = this.placeFor(musician, place, turn)
    if (start !== undefined) await musician.do.set({ id, props: { start } })
  }

  /** Without a beat when a clip is there. */
  private placeFor({ live, session }: Musician, place: number, turn: number) {
    const track = session.sync.ids.toLive(this.tracks[place]!)
    const start = (turn * CHAINS.length + place) * STRETCH_BEATS
    const clips = live.set.tree.children(track, 'clip')
    const isFree = clips.every(({ props }) => props.start !== start)
    return [track, isFree ? start : undefined] as const
  }

  private async pickPatch(musician: Musician, { at, name }: PluginOnTrack): Promise<void> {
    const { random, clock } = this.group
    const { do: hand } = musician
    await hand.openWindow(at)
    const patch = `Patch ${random.int(PATCHES)}`
    const isOwn = this.withSamples && name === SAMPLER && random.chance(0.5)
    const sample = join(samplesOf(musician), `${patch}.wav`)
    const sound = isOwn && existsSync(sample) ? `${patch} sample="${sample}"` : patch
    await hand.pickSound({ ...at, sound })
    await pause(clock, random.pick([0, 4000]))
    await hand.openWindow({ ...at, open: false })
  }

  /** It stays on all the time, but not every system can render what is drawn for an on switch. */
  private drawPower({ do: hand }: Musician, track: string, device: string): Promise<unknown> {
    const end = STRETCHES * STRETCH_BEATS
    const points: [number, number][] = [0, end].map((beat) => [beat, 1])
    const isDrawn = this.group.random.chance(0.6)
    return hand.draw({ id: track, target: `${device}:0`, points: isDrawn ? points : null })
  }

  /** They play into an armed track while its clips play. */
  private async playAlong(musician: Musician, track: string): Promise<void> {
    await musician.do.arm({ track })
    await this.play(musician, 0, 6000)
    await musician.do.arm({ track, on: false })
  }

  private note(start: number) {
    return { pitch: this.anyPitch(), start, duration: NOTE_LENGTH, velocity: 100 }
  }

  private anyPitch(): number {
    return 69 + this.group.random.int(12)
  }
}

interface Tone {
  overtone: number
  gain: number
}

const short = (levels: readonly number[] | undefined): string =>
  levels?.map((level) => level.toFixed(3)).join() ?? 'nothing'

interface PluginOnTrack {
  name: string
  at: { id: string; inner?: string }
  sound: Uint8Array
}

const pluginsOn = ({ live }: Musician, track: string): PluginOnTrack[] =>
  live.set.tree.children(track, 'device').flatMap(({ id, props, inside }) => {
    const [inner] = inside?.chains?.[0]?.devices ?? []
    return [
      { name: textOf(props.insertName), at: { id }, sound: inside?.sound ?? new Uint8Array() },
      ...(inner ? [{ name: inner.name, at: { id, inner: '0.0' }, sound: inner.sound! }] : []),
    ]
  })

/** How strong each note and its overtone are. */
const levelsOf = (notes: readonly LiveObject[], { overtone, gain }: Tone): number[] =>
  notes.flatMap(({ props }) => {
    const level = (gain * NOTE_LEVEL * (props.velocity as number)) / 127
    return [level, level * overtone]
  })

/** The same in what a track's Player plays; undefined while that isn't the clip's current sound. */
function heardAt(
  { live }: Musician,
  track: string,
  start: number,
  notes: readonly LiveObject[],
): number[] | undefined {
  const line = live.addOns.players
    .filter(({ id, kind }) => id === track && (kind === 'instrument' || kind === 'effect'))
    .flatMap(({ link }) => live.playerHost.clipsOf(link))
    .find(({ at, length }) => at <= start && start < at + length)
  if (!line?.file) return undefined
  const { samples, rate } = readWav(line.file)
  return notes.flatMap(({ props }) => {
    const hertz = 440 * 2 ** (((props.pitch as number) - 69) / 12)
    const beat = start - line.at + (props.start as number)
    const from = Math.round(beat * SECONDS_A_BEAT * rate)
    const sound = samples.subarray(from, from + Math.round(LISTEN_S * rate))
    return [hertz, 2 * hertz].map((one) => amplitudeAt(sound, one, rate))
  })
}

const samplesOf = ({ computer }: Musician): string => join(computer.homeDir, 'Samples')

/** The drive with somebody's samples is out until the function that comes back is called. */
function unplugSamples(musician: Musician): () => void {
  const folder = samplesOf(musician)
  musician.computer.log.debug('unplugs the samples')
  renameSync(folder, `${folder}, out`)
  return () => renameSync(`${folder}, out`, folder)
}

async function goAway(
  { random, clock }: Band,
  musician: Musician,
  atHome: (() => Promise<void>) | undefined,
): Promise<void> {
  const how = random.pick(['leave', 'kill'] as const)
  musician.computer.log.debug('does', { action: how })
  await musician[how]()
  await atHome?.()
  await pause(clock, random.pick([1000, 20_000, 120_000]))
  await musician.join()
  while (!musician.session.sync.isReady || !musician.session.sync.broughtIn) await pause(clock, 100)
}

/** Their render program is deleted, may not be started, or crashes with each plug-in. */
function setProgram({ computer: { render, log } }: Musician, state: string): void {
  log.debug('render program', { state })
  render.blocked = state === 'blocked'
  render.settings.faults = state === 'crashes' ? ['crash'] : []
  if (state === 'gone') rmSync(render.exe, { force: true })
  else writeFileSync(render.exe, '')
}

/** `actions`: for each person and hour. */
export async function runRandomSounds(
  seed: number,
  macs: readonly number[] = [],
  actions = 10,
): Promise<void> {
  const checks = seed % 2 === 0
  const people = NAMES.map((name, place) => {
    const lacked = PLUGINS[(place + seed) % PLUGINS.length]
    const live = { plugins: PLUGINS.filter((one) => one !== lacked) }
    const platform: NodeJS.Platform = (seed >> place) % 2 === 0 ? 'win32' : 'darwin'
    return [name, { live, platform, render: true, ...(checks && { session: { content: {} } }) }]
  })
  const group = await band(null, { seed, people: Object.fromEntries(people), macs, onDisk: checks })
  const { clock, musicians, random, settle, logged } = group
  try {
    for (const { name, computer } of musicians)
      for (let patch = 0; patch < PATCHES; patch++)
        computer.writeFile(`Samples/Patch ${patch}.wav`, `${name}'s ${patch}`)
    const song = new Song(group, checks)
    await song.write()
    await settle()
    for (const { session } of musicians) session.undo.clear()
    for (const musician of musicians.filter(isOnMac))
      await musician.do.save({ path: join(musician.computer.homeDir, 'Song.als') })
    const evening = async (musician: Musician): Promise<void> => {
      const { network } = musician.computer
      for (let done = 0; done < actions; done++) {
        await pause(clock, random.pick([0, 300, 1500, 5000, 20_000]))
        for (const { computer } of musicians) computer.texts.news()
        if (random.chance(0.08)) await goAway(group, musician, song.workAtHome(musician))
        else if (random.chance(0.1))
          setProgram(musician, random.pick(['here', 'gone', 'blocked', 'crashes']))
        else if (random.chance(0.05)) {
          network.cut()
          await pause(clock, random.pick([2000, 40_000]))
          network.restore()
        } else await song.work(musician)
      }
    }
    for (let hour = 0; hour < HOURS; hour++) {
      const plugIn =
        checks && random.chance(0.5) ? unplugSamples(random.pick(musicians)) : undefined
      await clock.finish(Promise.all(musicians.map(evening)), '2 h')
      plugIn?.()
      song.samplesWereOut ||= plugIn !== undefined
      // Whoever goes on without it records what their Live plays. Of the main track no Live plays all.
      const keeper = random.pick(musicians.filter(({ live }) => live.rig.plugins.includes('Hall')))
      for (const musician of musicians) {
        const isHere = checks || musician === keeper || random.chance(0.5)
        setProgram(musician, isHere ? 'here' : 'gone')
      }
      if (checks) {
        const busy = random.pick(musicians)
        busy.live.inputTracker.hold()
        // Until then a patch that couldn't be checked stays out of a Live.
        await clock.runAsync('11 min')
        busy.live.inputTracker.release()
      }
      await settle()
      await decideConflicts(group)
      for (const musician of [...musicians, ...musicians]) {
        await clock.finish(song.playThrough(musician))
        await clock.runAsync('10 s')
      }
      await clock.runAsync(QUIET)
      deepEqual(
        musicians.flatMap((musician) => song.wrongFor(musician)),
        [],
      )
      assertToldOnce(group)
    }
    deepEqual(
      logged.filter(({ level }) => level === 'error'),
      [],
    )
  } catch (error) {
    throw new Error(`the sounds of seed ${seed} went wrong`, { cause: error })
  } finally {
    await group.close()
  }
}
