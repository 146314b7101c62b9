// The status of every setting of a clip. A clip's signature carries no version: peers of different
// releases compare their clips by these tables, so a change here makes them heal each other.
import { tablesOf } from './status.ts'

export const CLIP_CLASSES = tablesOf({
  AudioClip: {
    a: `@Time Color CurrentStart Disabled IsWarped LaunchMode LaunchQuantisation Legato
      Loop/LoopEnd Loop/LoopOn Loop/LoopStart Loop/OutMarker Loop/StartRelative Name
      PitchCoarse PitchFine Ram SampleVolume
      TimeSignature/TimeSignatures/RemoteableTimeSignature[]/Denominator
      TimeSignature/TimeSignatures/RemoteableTimeSignature[]/Numerator VelocityAmount
      WarpMarkers/WarpMarker[]@BeatTime WarpMarkers/WarpMarker[]@SecTime WarpMode`,
    h: `Annotation ComplexProEnvelope ComplexProFormants CurrentEnd Fade Fades/CrossfadeInState
      Fades/FadeInCurveSkew Fades/FadeInCurveSlope Fades/FadeInLength Fades/FadeOutCurveSkew
      Fades/FadeOutCurveSlope Fades/FadeOutLength Fades/IsDefaultFadeIn Fades/IsDefaultFadeOut
      FluctuationTexture FollowAction/FollowActionA FollowAction/FollowActionB
      FollowAction/FollowActionEnabled FollowAction/FollowChanceA FollowAction/FollowTime
      FollowAction/IsLinked FollowAction/JumpIndexA FollowAction/JumpIndexB
      FollowAction/LoopIterations GranularityTexture GranularityTones HiQ IsInKey
      IsSongTempo{Leader,Master} Onsets/HasUserOnsets Onsets/UserOnsets/OnsetEvent[]@Energy
      Onsets/UserOnsets/OnsetEvent[]@IsVolatile Onsets/UserOnsets/OnsetEvent[]@Time
      ScaleInformation/Name ScaleInformation/Root TransientEnvelope TransientLoopMode
      TransientResolution`,
    c: `SampleRef/DefaultDuration SampleRef/DefaultSampleRate SampleRef/FileRef/OriginalCrc
      SampleRef/FileRef/OriginalFileSize SampleRef/FileRef/Type`,
    i: `AutomationEnvelopesListWrapper@LomId Fades/ClipFadesAreInitialized
      FollowAction/FollowChanceB FreezeEnd FreezeStart Loop/HiddenLoopEnd Loop/HiddenLoopStart
      MarkersGenerated SampleRef/SampleUsageHint SampleRef/SamplesToAutoWarp
      SavedWarpMarkersForStretched/WarpMarker[]@BeatTime
      SavedWarpMarkersForStretched/WarpMarker[]@SecTime Sync TakeId
      TimeSignature/TimeSignatures/RemoteableTimeSignature[]/Time SampleRef/SourceContext/**
      AutoWarpPending WasMuted`,
    v: `Grid/Fixed Grid/FixedDenominator Grid/FixedNumerator Grid/GridIntervalPixel Grid/Ntoles
      Grid/SnapToGrid ScrollerTimePreserver/LeftTime ScrollerTimePreserver/RightTime
      TimeSelection/AnchorTime TimeSelection/OtherTime`,
  },
  ClipEnvelope: {
    h: `Automation/Events/BoolEvent[] Automation/Events/BoolEvent[]@Time
      Automation/Events/EnumEvent[] Automation/Events/EnumEvent[]@Time
      Automation/Events/FloatEvent[] Automation/Events/FloatEvent[]@CurveControl1X
      Automation/Events/FloatEvent[]@CurveControl1Y
      Automation/Events/FloatEvent[]@CurveControl2X
      Automation/Events/FloatEvent[]@CurveControl2Y Automation/Events/FloatEvent[]@Time
      LoopSlot/Value/Loop[]/HiddenLoopEnd LoopSlot/Value/Loop[]/HiddenLoopStart
      LoopSlot/Value/Loop[]/LoopEnd LoopSlot/Value/Loop[]/LoopOn
      LoopSlot/Value/Loop[]/LoopStart LoopSlot/Value/Loop[]/OutMarker
      LoopSlot/Value/Loop[]/StartRelative`,
    v: `Automation/AutomationTransformViewState/IsTransformPending
      ScrollerTimePreserver/LeftTime ScrollerTimePreserver/RightTime`,
  },
  MidiClip: {
    a: `@Time Color CurrentStart Disabled LaunchMode LaunchQuantisation Legato Loop/LoopEnd
      Loop/LoopOn Loop/LoopStart Loop/OutMarker Loop/StartRelative Name
      Notes/KeyTracks/KeyTrack[]/MidiKey
      Notes/KeyTracks/KeyTrack[]/Notes/MidiNoteEvent[]@Duration
      Notes/KeyTracks/KeyTrack[]/Notes/MidiNoteEvent[]@IsEnabled
      Notes/KeyTracks/KeyTrack[]/Notes/MidiNoteEvent[]@OffVelocity
      Notes/KeyTracks/KeyTrack[]/Notes/MidiNoteEvent[]@Probability
      Notes/KeyTracks/KeyTrack[]/Notes/MidiNoteEvent[]@Time
      Notes/KeyTracks/KeyTrack[]/Notes/MidiNoteEvent[]@Velocity
      Notes/KeyTracks/KeyTrack[]/Notes/MidiNoteEvent[]@VelocityDeviation
      TimeSignature/TimeSignatures/RemoteableTimeSignature[]/Denominator
      TimeSignature/TimeSignatures/RemoteableTimeSignature[]/Numerator VelocityAmount`,
    h: `Annotation BankSelectCoarse BankSelectFine CurrentEnd FollowAction/FollowActionA
      FollowAction/FollowActionB FollowAction/FollowActionEnabled FollowAction/FollowChanceA
      FollowAction/FollowTime FollowAction/IsLinked FollowAction/JumpIndexA
      FollowAction/JumpIndexB FollowAction/LoopIterations IsInKey
      Notes/PerNoteEventStore/EventLists/PerNoteEventList[]/Events/PerNoteEvent[]
      Notes/PerNoteEventStore/EventLists/PerNoteEventList[]/Events/PerNoteEvent[]@CurveControl1X
      Notes/PerNoteEventStore/EventLists/PerNoteEventList[]/Events/PerNoteEvent[]@CurveControl1Y
      Notes/PerNoteEventStore/EventLists/PerNoteEventList[]/Events/PerNoteEvent[]@CurveControl2X
      Notes/PerNoteEventStore/EventLists/PerNoteEventList[]/Events/PerNoteEvent[]@CurveControl2Y
      Notes/PerNoteEventStore/EventLists/PerNoteEventList[]/Events/PerNoteEvent[]@TimeOffset
      Notes/PerNoteEventStore/EventLists/PerNoteEventList[]@CC
      Notes/PerNoteEventStore/EventLists/PerNoteEventList[]@NoteId ProgramChange
      ScaleInformation/Name ScaleInformation/Root ScaleInformation/RootNote`,
    i: `AutomationEnvelopesListWrapper@LomId FollowAction/FollowChanceB FreezeEnd FreezeStart
      IsWarped Loop/HiddenLoopEnd Loop/HiddenLoopStart
      Notes/KeyTracks/KeyTrack[]/Notes/MidiNoteEvent[]@NoteId Notes/NoteIdGenerator/NextId
      Notes/ProbabilityGroupIdGenerator/NextId Ram TakeId
      TimeSignature/TimeSignatures/RemoteableTimeSignature[]/Time`,
    v: `AccidentalSpellingPreference ExpressionGrid/Fixed ExpressionGrid/FixedDenominator
      ExpressionGrid/FixedNumerator ExpressionGrid/GridIntervalPixel ExpressionGrid/Ntoles
      ExpressionGrid/SnapToGrid Grid/Fixed Grid/FixedDenominator Grid/FixedNumerator
      Grid/GridIntervalPixel Grid/Ntoles Grid/SnapToGrid NoteEditorFoldInScroll
      NoteEditorFoldInZoom NoteEditorFoldOutScroll NoteEditorFoldOutZoom
      NoteEditorFoldScaleScroll NoteEditorFoldScaleZoom NoteSpellingPreference
      PreferFlatRootNote ScrollerTimePreserver/LeftTime ScrollerTimePreserver/RightTime
      TimeSelection/AnchorTime TimeSelection/OtherTime`,
  },
})
