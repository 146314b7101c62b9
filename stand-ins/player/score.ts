// Reads a score as the Player does: strictly, so that a text which it wouldn't play fails a test.

export interface ScoredClip {
  view: 'arr' | 'session'
  /** The start in beats, or the slot. */
  at: number
  length: number
  tempo: number
  /** A stale clip has no file: an instrument plays its notes with a guide sound, an effect nothing. */
  state: 'current' | 'stale'
  loop: boolean
  file: string | null
  byPosition: boolean
  notes: { pitch: number; start: number }[]
  map: [beat: number, seconds: number][]
}

function number(field = ''): number {
  if (!/^-?\d+(?:\.\d+)?$/.test(field)) throw new Error(`“${field}” is no number of a score`)
  return Number(field)
}

function oneOf<const Word extends string>(field: string | undefined, ...words: Word[]): Word {
  const word = words.find((known) => known === field)
  if (word === undefined) throw new Error(`“${field}” is none of ${words.join(', ')}`)
  return word
}

function readClip([view, at, length, tempo, state, mode, file, pos]: string[]): ScoredClip {
  return {
    view: oneOf(view, 'arr', 'session'),
    at: number(at),
    length: number(length),
    tempo: number(tempo),
    state: oneOf(state, 'current', 'stale'),
    loop: oneOf(mode, 'loop', 'once') === 'loop',
    file: file === undefined || file === '-' ? null : file,
    byPosition: pos === 'pos',
    notes: [],
    map: [],
  }
}

export function readScore(text: string): ScoredClip[] {
  const [head, ...lines] = text.split('\n')
  if (head !== 'ktplayer\t1' || lines.pop() !== '') throw new Error('this is no whole score')
  const clips: ScoredClip[] = []
  for (const line of lines) {
    const [first, ...fields] = line.split('\t')
    const kind = oneOf(first, 'clip', 'note', 'tmap')
    const clip = clips.at(-1)
    if (kind === 'clip') clips.push(readClip(fields))
    else if (!clip) throw new Error(`a ${kind} line stands before the first clip`)
    else if (kind === 'note')
      clip.notes.push({ pitch: number(fields[0]), start: number(fields[1]) })
    else clip.map.push([number(fields[0]), number(fields[1])])
  }
  return clips
}
