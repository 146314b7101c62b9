// What the person is told when this Live can't take a collaborator's change.

export const CLIP_ENVELOPES_NOT_APPLIED =
  "A collaborator drew a clip envelope (of an Arrangement clip, a clip's Gain or Transposition, a " +
  "modulation or a MIDI Ctrl) that this Live can't apply: Vantoro's in-Live module for them isn't " +
  'running here (see docs/CLIP-ENVELOPES.md)'

export const FADES_NOT_APPLIED =
  "A collaborator set fades on an audio clip that this Live can't apply: Vantoro's in-Live module " +
  "for clip fades isn't running here (see docs/FADES.md)"

export const ORDER_NOT_APPLIED =
  'A collaborator moved a scene or a return track: this Live keeps them where they are, as Vantoro ' +
  "can't move them in it (restart Live if Vantoro was just updated)"
