// What is not the music in tracks, mixers, clips and the other objects of a Set: views, selections,
// counters and caches. Live's object ids, `SourceContext` and `LastPresetRef` need no rule: the walk
// leaves them out everywhere.
import { DEVICE_VIEW, GRID, displayFields, paths, under } from './rule-paths.ts'

const TRANSFORM_PENDING = 'AutomationTransformViewState/IsTransformPending'
const SCROLLER = under('ScrollerTimePreserver/', 'LeftTime RightTime')
const ROUTINGS = under(
  'DeviceChain/',
  'AudioInputRouting AudioOutputRouting MidiInputRouting MidiOutputRouting',
)

const TRACK = [
  ...paths(`
    @SelectedGeneratorName @SelectedToolPanel @SelectedTransformationName IsContentSelectedInDocument
    Name/MemorizedFirstClipName PreferredContentViewMode TakeLanes/AreTakeLanesFolded TrackUnfolded
    ViewData DeviceChain/AutomationLanes/AreAdditionalAutomationLanesFolded`),
  ...under(
    'DeviceChain/AutomationLanes/AutomationLanes/AutomationLane/',
    'IsContentSelectedInDocument LaneHeight SelectedDevice SelectedEnvelope',
  ),
  ...under(
    'DeviceChain/ClipEnvelopeChooserViewState/',
    'PreferModulationVisible SelectedDevice SelectedEnvelope',
  ),
  ...ROUTINGS.flatMap(displayFields),
]
const PLAYING_TRACK = [
  ...TRACK,
  ...paths(`
    NeedArrangerRefreeze PostProcessFreezeClips SavedPlayingOffset SavedPlayingSlot VelocityDetail`),
]
const RETURN_TRACK = [...TRACK, 'LinkedTrackGroupId', 'TrackGroupId']
const MAIN_TRACK = [
  ...RETURN_TRACK,
  ...under('Name/', 'EffectiveName UserName'),
  ...ROUTINGS.map((routing) => `${routing}/Target`),
]

const TRACK_PART = [...DEVICE_VIEW, 'Annotation', 'On', 'UserName']
const MIXER = [
  ...TRACK_PART,
  // Older Lives misspell it.
  ...paths('SoloSink ViewStateSessionTrackWidth ViewStateSesstionTrackWidth'),
]
const SEQUENCER = [
  ...TRACK_PART,
  ...paths(`
    KeepRecordMonitoringLatency PitchViewScrollPosition Recorder/IsArmed Recorder/TakeCounter
    SampleOffsetModulationScrollPosition Sample/ArrangerAutomation/${TRANSFORM_PENDING}`),
  ...paths(`
    ComplexProEnvelope ComplexProFormants Flux GrainSize SampleOffset TransientEnvelope Transposition
    Volume`).map((target) => `${target}ModulationTarget/LockEnvelope`),
]

const CLIP = [
  ...paths(`
    FollowAction/FollowChanceB FreezeEnd FreezeStart Loop/HiddenLoopEnd Loop/HiddenLoopStart TakeId
    TimeSelection/AnchorTime TimeSelection/OtherTime
    TimeSignature/TimeSignatures/RemoteableTimeSignature/Time`),
  ...under('Grid/', GRID),
  ...SCROLLER,
]

export const TRACK_DROP: Record<string, string[]> = {
  AudioTrack: [...PLAYING_TRACK, 'IsTuned'],
  MidiTrack: [
    ...PLAYING_TRACK,
    ...paths('ControllerLayoutRemoteable PitchbendRange ReWireDeviceMidiTargetId'),
    ...under(
      'ControllerLayoutCustomization/',
      'AllowedKeys FillerKeysMapTo KeyNoteTarget OctaveEvery OctaveSource PitchClassSource StepSize',
    ),
  ],
  GroupTrack: [...TRACK, 'Freeze', 'LinkedTrackGroupId'],
  ReturnTrack: RETURN_TRACK,
  MainTrack: MAIN_TRACK,
  PreHearTrack: [
    ...MAIN_TRACK,
    ...paths('Color Name/Annotation TrackDelay/IsValueSampleBased TrackDelay/Value'),
  ],

  Mixer: MIXER,
  MainMixer: [
    ...MIXER,
    ...paths('CrossFadeState Speaker TempoAutomationViewBottom TempoAutomationViewTop'),
  ],
  PreHearMixer: [
    ...MIXER,
    ...paths('CrossFadeState Pan PanMode Speaker SplitStereoPanL SplitStereoPanR Volume'),
  ],

  MainSequencer: [
    ...SEQUENCER,
    `ClipTimeable/ArrangerAutomation/${TRANSFORM_PENDING}`,
    'MidiControllers/ControllerTargets.N/LockEnvelope',
  ],
  FreezeSequencer: [...SEQUENCER, 'MonitoringEnum'],

  MidiClip: [
    ...CLIP,
    ...under('ExpressionGrid/', GRID),
    ...under('NoteEditorFold', 'InScroll InZoom OutScroll OutZoom ScaleScroll ScaleZoom'),
    ...paths(`
      AccidentalSpellingPreference IsWarped NoteSpellingPreference PreferFlatRootNote Ram
      Notes/KeyTracks/KeyTrack/Notes/MidiNoteEvent@NoteId Notes/NoteIdGenerator/NextId
      Notes/ProbabilityGroupIdGenerator/NextId`),
  ],
  AudioClip: [
    ...CLIP,
    ...paths(`
      AutoWarpPending Fades/ClipFadesAreInitialized MarkersGenerated Sync WasMuted`),
    ...under('SavedWarpMarkersForStretched/WarpMarker@', 'BeatTime SecTime'),
  ],

  Scene: ['FollowAction/FollowChanceB'],
  ClipSlot: ['NeedRefreeze'],
  FreezeClipSlot: ['HasStop', 'NeedRefreeze'],
  Locator: ['IsSongStart'],
  Groove: ['Selection'],
  TakeLane: paths(`
    Audition Height IsContentSelectedInDocument ClipAutomation/${TRANSFORM_PENDING}`),
  ClipEnvelope: [`Automation/${TRANSFORM_PENDING}`, ...SCROLLER],
  AutomationEnvelope: [
    `Automation/${TRANSFORM_PENDING}`,
    ...under(
      'Automation/AutomationTransformViewState/TimeAndValueTransforms/TimeAndValueTransform/',
      `InsertTime NormalizedSourceValueRangeLeft NormalizedSourceValueRangeRight
       NormalizedTargetValueRangeLeft NormalizedTargetValueRangeRight SourceTimeRange TargetTimeRange`,
    ),
  ],
}
