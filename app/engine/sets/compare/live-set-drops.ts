// What is not the music among the Set's own members: its views and windows, the transport's position,
// and settings that belong to one person.
import { paths, under } from './rule-paths.ts'

const NOTE_TOOLS = paths(`
  Arpeggiate Chop Connect Glissando Lfo Ornament PitchFilter Quantize Recombine Rhythm Seed Shape Span
  Stacks Strum TimeFilter TimeWarp`)

const ofNoteTool = (tool: string, members: string): string[] =>
  under(`NoteAlgorithms/${tool}Algorithm/`, members)

export const LIVE_SET_DROP = [
  // Views and windows.
  ...paths(`
    ChooserBar ContentLanes ExpressionLanes Grid HighlightedTrackIndex IsContentSplitterOpen
    IsExpressionSplitterOpen IsWaveformVerticalZoomActive MidiFoldIn MidiFoldMode MultiClipFocusMode
    MultiClipLoopBarHeight SelectedBreakpointValue SelectedDocumentViewInMainWindow SequencerNavigator
    SessionScrollPos ShouldSceneTempoAndTimeSignatureBeVisible ShowVideoWindow TimeSelection
    TrackHeaderWidth VideoWindowRect ViewData ViewStates WaveformVerticalZoomFactor
    NoteAlgorithms/PitchFilterAlgorithm NoteAlgorithms/TimeFilterAlgorithm`),
  ...under(
    'ViewState',
    `ArrangerMixerVolumeSectionHeight FxSlotCount MainWindowClipDetailOpen MainWindowDeviceDetailOpen
     MainWindowHiddenOtherDocViewTypeClipDetailOpen MainWindowHiddenOtherDocViewTypeDeviceDetailOpen
     SecondWindowClipDetailOpen SecondWindowDeviceDetailOpen SessionMixerHeight
     SessionMixerVolumeSectionHeight`,
  ),
  // The person's own.
  ...under(
    'Transport/',
    `CurrentTime DrawMode LoopIsSongStart LoopLength LoopOn LoopStart MetronomeTickDuration
     PhaseNudgeTempo PunchIn PunchOut`,
  ),
  ...under('ScaleInformation/', 'Name Root RootNote'),
  ...paths(`
    AccidentalSpellingPreference ArrangementOverdub AutoQuantisation AutomationMode InKey MidiPrelisten
    NoteSpellingPreference PreferFlatRootNote SmpteFormat SnapAutomationToGrid SoloInPlace
    SoloOrPflSavedValue`),
  ...ofNoteTool('Rhythm', 'Density Offset Pattern PatternLength Period'),
  // Live's bookkeeping.
  ...paths(`
    AutoColorPickerForPlayerAndGroupTracks/NextColorIndex
    AutoColorPickerForReturnAndMainTracks/NextColorIndex
    ColorSequenceIndex NextPointeeId OverwriteProtectionNumber UseWarperLegacyHiQMode`),
  ...NOTE_TOOLS.flatMap((tool) =>
    ofNoteTool(tool, 'NamedKeyMidiRemoteables/NamedRemoteableKeyMidi@Name'),
  ),
]

/** Compared, but marked: nothing shares these yet. */
export const VERIFY_TODO: Record<string, string[]> = {
  LiveSet: [
    ...ofNoteTool('Chop', 'ChunkSize Emphasize.N Gaps Mode NumParts Pattern.N Stretch Variation'),
    ...ofNoteTool('Glissando', 'CurveShape CurveStart'),
    ...ofNoteTool(
      'Lfo',
      `AmplitudeAttack AmplitudeDecay CurveShape PitchBendAmplitude PitchBendAmplitudeBaseValue Rate
       SelectedTarget ShapeType SlidePressureAmplitude SlidePressureAmplitudeBaseValue TimeShift`,
    ),
    ...ofNoteTool('Recombine', 'PermuteDurations PermutePitches PermuteVelocities RotateAmount'),
    ...ofNoteTool('Span', 'FixedLength'),
  ],
}
