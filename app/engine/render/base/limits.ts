// The schema allows a loop of thousands of notes to run for a million beats. Laid out whole it would
// take every peer's engine down, so such a clip's sound is left to Live.

/** The most notes, arpeggio steps or points of one curve that are laid out for one clip. */
export const MAX_LAID_OUT = 250_000
/** The most points of all curves together; also the most expression events of all notes. */
export const MAX_POINTS = 1_000_000

export const TOO_MUCH_WHY = 'the clip plays more notes or knob moves than a render takes'
