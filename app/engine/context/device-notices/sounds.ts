// Notices about what became of a plug-in's sound or a Max patch's data in this Live.

/** The path of a plug-in inside the rack at `where`. */
export const innerPluginPlace = (where: string, name: string | undefined): string =>
  `${where} › ${name ? `“${name}”` : 'a plug-in inside it'}`

export const soundLoopMessage = (where: string): string =>
  `${where} keeps changing its own sound a while after it is set (some plug-ins write their state again by themselves): Vantoro stops sharing its sound for five minutes, so that two computers don't send it back and forth`

export const soundNotSetMessage = (where: string, why: string): string =>
  `${where} didn't get the session's sound: ${why}`

/** `isOwn`: the session has another one, as in a conflict that is yet to be decided. */
export const soundTakenMessage = (where: string, backup?: string, isOwn = false): string =>
  `${where} was given ${isOwn ? 'your version of its sound' : 'the sound the session has for it'}` +
  (backup ? `; the sound it had is kept in ${backup}` : '')

export const blobKeptMessage = (where: string): string =>
  `${where} keeps what its patch had (its curves or shape): it was emptied on another computer, and a running Max patch here doesn't take an empty one`
