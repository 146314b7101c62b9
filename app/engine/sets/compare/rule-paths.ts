// The notation of the drop tables, and the groups of members that recur in them.

/** The paths in a text, separated by white space. */
export const paths = (text: string): string[] => text.trim().split(/\s+/)

export const under = (prefix: string, text: string): string[] =>
  paths(text).map((path) => prefix + path)

/** What a routing holds beside its `Target`. */
export const displayFields = (routables: string): string[] =>
  paths(routables).flatMap((routable) =>
    under(
      `${routable}/`,
      `LowerDisplayString UpperDisplayString MpePitchBendUsesTuning
       MpeSettings/FirstNoteChannel MpeSettings/LastNoteChannel MpeSettings/ZoneType`,
    ),
  )

export const GRID = 'Fixed FixedDenominator FixedNumerator GridIntervalPixel Ntoles SnapToGrid'

/** Of everything that is written like a device. */
export const DEVICE_VIEW = paths(`
  BreakoutIsExpanded IsExpanded IsFolded LastSelectedClipEnvelopeIndex LastSelectedTimeableIndex
  ModulationSourceCount MpePitchBendUsesTuning ShouldShowPresetName ViewData`)
