// Why the notes that a plug-in hears can't be told. Each is a clause of a notice about the plug-in.

export const SCALE_WHY =
  "a MIDI effect before it goes by the clip's own scale (Use Current Scale), and the session doesn't say this clip's scale"
/**
 * A difference in length alone doesn't bring this up: notes of 2 beats and 1 beat with equal
 * velocities pass, while velocities 100 and 90 give this reason.
 */
export const SAME_START_WHY =
  "two notes of one pitch begin together and differ, and which one Live plays can't be told here"
export const OVER_WHY =
  "two notes of one pitch are one over another in the clip, which Live's clip can't hold: what Live kept of them can't be told here"
/**
 * The word "its" stands for the plug-in, so the notice has to name that before the clause.
 */
export const MEET_ARP_WHY =
  "two notes sound on one key at once before its Arpeggiator, and what that makes of them wasn't measured"
/**
 * Pitch alone doesn't settle this order: liveOrder puts a 62 before a 60 on the same beat when
 * another 60 ends there.
 */
export const TURN_WHY =
  "two notes begin together before its Random in Alt, which goes by the order Live gives them in, and that order can't be told here"
export const MEET_WHY =
  "two notes sound on one key at once before its Note Length, and what that makes of them wasn't measured"
export const HELD_WHY =
  "more notes sound at once behind its Chord than Live's Chord gives (128), and which of them it leaves out wasn't measured"
/**
 * A later note on a key ends the earlier one, so when both begin at beat 1 the earlier is left
 * with 1 - 1 = 0 beats.
 */
export const NO_LENGTH_WHY =
  "Live gives the plug-in a note for no time at all (two notes that begin together on one key, or a strummed voice due where its note ends), which the render program on this computer can't play yet"
export const ARP_GATE_WHY =
  "its Arpeggiator's Gate is at exactly 100 % or 200 %, where a note ends at the very moment another begins and Live plays nothing at some steps (which ones goes by the rate and the tempo), which isn't followed here"
export const ARP_LATE_WHY =
  "a key is pressed a moment after a step of its Arpeggiator (five milliseconds after it to the hair, or right after other keys were let go), and whether Live plays it at once wasn't measured"
/**
 * This is about ends, not starts: notes at 0 for 2 beats and at 1 for 1 beat are both let go at
 * beat 2.
 */
export const ARP_TURN_WHY =
  "two keys are let go together before its Arpeggiator, whose place in its round goes by the order Live takes them in, and that order can't be told here"
