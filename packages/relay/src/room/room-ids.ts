// New sessions are named so that people can read their links aloud.

const ADJECTIVES =
  'amber analog bright calm cosmic crisp deep dusty electric fuzzy golden hazy hollow icy jazzy lofi lucid lunar mellow misty neon noble pastel quiet rapid rusty silent silver smoky solar sonic stormy sunny swift tidal velvet vivid warm wild windy'.split(
    ' ',
  )
const NOUNS =
  'bassline beat cadence chord chorus delay drum echo fader filter groove harmony hook loop melody octave phaser reverb rhythm riff sample scale snare synth tempo tone tremolo verse vinyl wave'.split(
    ' ',
  )

/** For instance "amber-chord-417". */
export function generateRoomId(digits = 3): string {
  const adjective = ADJECTIVES[randomBelow(ADJECTIVES.length)]!
  const noun = NOUNS[randomBelow(NOUNS.length)]!
  return `${adjective}-${noun}-${randomBelow(10 ** digits, 10 ** (digits - 1))}`
}

const DRAWS = 2 ** 32

/** A whole number from `min` up to, but not including, `max`, each equally likely. */
export function randomBelow(max: number, min = 0): number {
  const range = max - min
  if (!(range > 0 && range <= DRAWS)) throw new Error('randomBelow: bad range')
  const limit = DRAWS - (DRAWS % range)
  const draw = new Uint32Array(1)
  do crypto.getRandomValues(draw)
  while (draw[0]! >= limit)
  return min + (draw[0]! % range)
}
