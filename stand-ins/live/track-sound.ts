// What a recorder hears on a track: the notes in the colours of the plug-ins before it, and what Players play
// in the place of those that aren't installed. Live's own devices change nothing, and a bus hears every track.
import { readWav, gainOf, overtoneOf, timbreOf } from '../render/index.ts'
import type { Wav } from '../render/index.ts'
import type { ScoredClip, SongNote, Voice } from '../player/index.ts'
import { isPluginClass } from './devices/contents.ts'
import type { Live } from './live.ts'
import type { Player } from './script/add-ons.ts'
import { asText } from './set/objects.ts'
import type { LiveObject } from './set/objects.ts'

const FILES_KEPT = 64

/** What is left of a voice beside a stretch that a Player plays instead. */
function without({ notes, file, ...voice }: Voice, from: number, to: number): Voice[] {
  const left = notes.filter(({ start }) => start < from || start >= to)
  if (!file) return [{ ...voice, notes: left }]
  const sides = [
    { ...file, to: Math.min(file.to, from) },
    { ...file, from: Math.max(file.from, to) },
  ]
  return sides
    .filter((side) => side.from < side.to)
    .map((side) => ({ ...voice, notes: left, file: side }))
}

export class TrackSound {
  private readonly live: Live
  private readonly files = new Map<string, Wav>()

  constructor(live: Live) {
    this.live = live
  }

  /** `notes` are those of a track; without a recorder the voices are what leaves it. */
  onTrack(trackId: string, notes: readonly SongNote[], recorder?: Player): Voice[] {
    const { tree } = this.live.set
    const instrument = tree
      .children(trackId, 'device')
      .find(({ props }) => props.kind === 'instrument')
    const plugin = instrument && this.pluginOf(instrument)
    const isSilent = plugin && plugin.timbre === undefined
    const overtone = plugin?.timbre === undefined ? 0 : overtoneOf(plugin.timbre)
    // Whoever arms a track plays along.
    const level = tree.get(trackId)?.props._armed === true ? 2 : 1
    const voices = isSilent ? [] : [{ notes, overtone, level }]
    const players = this.live.addOns.players.filter(
      ({ id, kind }) => id === trackId && kind === 'instrument',
    )
    return this.through(trackId, this.playedInstead(voices, players), recorder)
  }

  /** Through the devices up to the recorder. */
  through(ownerId: string, arriving: readonly Voice[], recorder?: Player): Voice[] {
    const { set, addOns } = this.live
    const effects = addOns.players.filter(({ id, kind }) => id === ownerId && kind === 'effect')
    const after = (device?: string): Player[] => effects.filter((player) => player.after === device)
    let voices = [...arriving]
    if (recorder && recorder.after === undefined) return voices
    voices = this.playedInstead(voices, after())
    for (const id of set.tree.order(`devices:${ownerId}`)) {
      const device = set.get(id, 'device')
      const isLast = device.id === recorder?.after
      if (isLast && recorder?.inner !== undefined) return voices
      const plugin = device.props.kind === 'instrument' ? undefined : this.pluginOf(device)
      if (plugin) {
        const gain = plugin.timbre === undefined ? 0 : gainOf(plugin.timbre)
        voices = voices.map((voice) => ({ ...voice, level: (voice.level ?? 1) * gain }))
      }
      voices = this.playedInstead(
        voices,
        after(device.id).filter((one) => one.inner !== undefined),
      )
      if (isLast) return voices
      voices = this.playedInstead(
        voices,
        after(device.id).filter((one) => one.inner === undefined),
      )
    }
    return voices
  }

  /** A rack sounds as the first device in it. The timbre of a plug-in that isn't installed is undefined. */
  private pluginOf({ props, inside }: LiveObject): { timbre: number | undefined } | undefined {
    const own = { className: props.className, name: asText(props.insertName), sound: inside?.sound }
    const { className, name, sound } = inside?.chains?.[0]?.devices[0] ?? own
    if (!isPluginClass(className) || props['p:0'] === 0) return undefined
    const isHere = this.live.rig.plugins.includes(name)
    return { timbre: isHere ? timbreOf(name, Buffer.from(sound ?? [])) : undefined }
  }

  private playedInstead(voices: readonly Voice[], players: readonly Player[]): Voice[] {
    let heard = [...voices]
    for (const { link } of players) {
      for (const line of this.live.playerHost.clipsOf(link)) {
        const file = this.fileOf(line)
        if (!file) continue
        const [from, to] = [line.at, line.at + line.length]
        heard = heard.flatMap((voice) => without(voice, from, to))
        heard.push({ notes: [], file: { ...file, start: from, from, to } })
      }
    }
    return heard
  }

  private fileOf({ view, file }: ScoredClip): Wav | undefined {
    if (view !== 'arr' || file === null) return undefined
    if (!this.files.has(file)) {
      if (this.files.size >= FILES_KEPT) this.files.clear()
      this.files.set(file, readWav(file))
    }
    return this.files.get(file)
  }
}
