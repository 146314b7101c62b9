// A score tells one Player what to play for the clips of its track.
import { clamp } from '@vantoro/core'
import type { Props } from '@vantoro/core'

const LARGEST = 1e15
const LOCAL_PLAY_KEYS = ['_arrOff', '_busOff', '_armed', '_monitorIn']

export interface ScoreClip {
  /** Its start in the Arrangement, or the index of its scene in Live's order. */
  where: { arr: number } | { slot: number }
  /** In beats. */
  length: number
  /** Of the sound file. */
  tempo: number
  /** Empty while the clip's sound isn't here. */
  file: string
  /** What the file was made of, by SHA-256. */
  sounds?: readonly string[] | undefined
  loop: boolean
  notes: readonly { pitch: number; start: number }[]
  /** The Player follows the song's position, as the notes that reach it don't show the clip's place. */
  byPosition?: boolean | undefined
  /** The sound file's tempo map, counted from the clip's start. */
  map?: readonly (readonly [beat: number, seconds: number])[] | undefined
}

/** How a track plays in this Live. */
export interface LocalPlay {
  /** It doesn't play its Arrangement. */
  arrOff: boolean
  /** It plays what comes into it. */
  live: boolean
}

const bounded = (value: number): number =>
  Number.isFinite(value) ? clamp(value, -LARGEST, LARGEST) : 0

const decimal = (value: number): string =>
  bounded(value)
    .toFixed(6)
    .replace(/\.?0+$/, '')

function clipLine({ where, length, tempo, file, loop, byPosition }: ScoreClip): string {
  return [
    'clip',
    ...('arr' in where
      ? ['arr', decimal(where.arr)]
      : ['session', decimal(Math.floor(where.slot))]),
    decimal(length),
    decimal(tempo),
    file ? 'current' : 'stale',
    loop ? 'loop' : 'once',
    file.replace(/[\t\r\n]/g, ' ') || '-',
    ...(byPosition ? ['pos'] : []),
  ].join('\t')
}

export function scoreText(clips: readonly ScoreClip[]): string {
  const lines = ['ktplayer\t1']
  for (const clip of clips) {
    lines.push(clipLine(clip))
    for (const { pitch, start } of clip.notes) {
      lines.push(`note\t${decimal(Math.floor(pitch))}\t${decimal(start)}`)
    }
    for (const [beat, seconds] of clip.map ?? []) {
      lines.push(`tmap\t${decimal(beat)}\t${bounded(seconds).toFixed(9)}`)
    }
  }
  return `${lines.join('\n')}\n`
}

/** From the props of Live's track. */
export const localPlayOf = (props: Props = {}): LocalPlay => ({
  arrOff: props._arrOff === true || props._busOff === true,
  live: props._armed === true || props._monitorIn === true,
})

export const hasLocalPlay = (props: Props): boolean => LOCAL_PLAY_KEYS.some((key) => key in props)

/** An instrument that follows its notes is right by itself; what follows the position must be left out. */
export function linesPlayedHere(
  clips: readonly ScoreClip[],
  effect: boolean,
  { arrOff, live }: LocalPlay,
): ScoreClip[] {
  return clips.filter(
    (clip) => (!effect && !clip.byPosition) || (!live && !(arrOff && 'arr' in clip.where)),
  )
}

/** The slowest tempo between the anchors of a tempo map; undefined when no two of them give one. */
export function slowestTempo(map: NonNullable<ScoreClip['map']>): number | undefined {
  let slowest = Infinity
  for (let i = 1; i < map.length; i++) {
    const beats = map[i]![0] - map[i - 1]![0]
    const seconds = map[i]![1] - map[i - 1]![1]
    if (beats > 0 && seconds > 0) slowest = Math.min(slowest, (beats * 60) / seconds)
  }
  return slowest === Infinity ? undefined : slowest
}
