// Ids that other programs give, and by which their things are known in Live's files.

/** The pack id of the samples and presets that come with Live. */
export const CORE_LIBRARY_ID = 'www.ableton.com/0'

/** The Player's VST3 class id. Its effect and its Tap differ from it in the last word only. */
export const PLAYER_CLASS_ID = [0x56616e74, 0x6f726f50, 0x6c617965, 0x72000001] as const
