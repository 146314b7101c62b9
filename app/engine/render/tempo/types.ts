// Live's plan of audio blocks over a tempo map.

export interface TempoBlock {
  /** The beat where it starts. */
  B: number
  /** The tempo there. */
  T: number
  /** The sample, from 1 to 256, at which the tempo changes; -1 when it doesn't. */
  f: number
  /** The beat of that change. */
  G: number
  /** The tempo after it. */
  T2: number
}

/** Both count from the clip's start. */
export type Anchor = [beat: number, seconds: number]
