// What Live writes of a device beside its knobs and those settings that the script reports, with the
// values that real files have.
import { scalarOf } from './fields.ts'
import { deviceElement } from './parameters.ts'
import { fillRouting } from './routings.ts'
import type { XmlElement } from './xml.ts'

/**
 * By element tag, a list of path=value entries that completed() splits at commas. Spaces and line
 * breaks after a comma are dropped, so long lists may wrap, but a value can hold neither a comma
 * nor an equals sign. A tag that isn't listed gets nothing extra.
 */
const FIRST: Record<string, string> = {
  AutoFilter: 'LegacyMode=false',
  Compressor2: `IsOutputCurveVisible=false, Live8LegacyMode=false, LegacyModel/Manual=1,
    LegacyEnvFollowerMode/Manual=0`,
  Delay: `DelayLine_CompatibilityMode=0, DelayLine_PingPongDelayTimeL/Manual=1,
    DelayLine_PingPongDelayTimeR/Manual=1, DelayLine_SimpleDelayTimeL/Manual=22.1,
    DelayLine_SimpleDelayTimeR/Manual=22.9, EcoProcessing=false`,
  Echo: 'DryWetMode=0',
  Eq8: 'AuditionOnOff=false, EditMode=false, Live8ShelfScaleLegacyMode=false',
  Gate: 'Live8LegacyMode=false',
  GlueCompressor: 'Oversample=false, SideChainListen=false',
  Limiter: 'LegacySmoothing=true',
  MidiChord: 'PlayDuplicateNotesWhenStrumming=false, SendPerNoteEventsToGeneratedNotes=true',
  MultibandDynamics: `SplitLowMidOn=true, SplitMidHighOn=true, SoloLow=false, SoloMid=false,
    SoloHigh=false, SideListen=false, ActiveEditMode=0`,
  Redux2: 'EcoProcessing=false',
  Reverb: 'StereoSeparationOnDrySignal=false',
  Roar: 'Feedback_FeedbackNoteSource=0, HiQuality=false, SteppedDiscreteParameterModulation=true',
  Saturator: 'PreDcFilter=false',
  SpectrumAnalyzer: `AnalyzeOn=true, AutoScaleY=false, ChannelMode=2, Length=2, MinRefreshTime=60,
    NumAverages=1, ScaleXMode=1, ScaleYBegin=0, ScaleYRange=80, ShowBins=false, ShowMax=true, Window=3`,
  StereoGain: 'BassMonoAudition=false, LegacyGain/Manual=0, LegacyMode=false',
  Tuner: `AccidentalSpelling=0, DisplayPitchInHz=false, HistogramCenterNote=0,
    HistogramFollowsPitch=true, HistogramNoteRange=3.5, IgnoreTuningSystem=false, StrobeMode=false,
    TuningFreq/Manual=440, ViewMode=0`,
}
const SIDE_CHAINED = 'AutoFilter Compressor2 Gate GlueCompressor MultibandDynamics'.split(' ')
/** What a device may listen to, with the kind of signal. */
const INPUTS: Record<string, Record<string, string>> = {
  ...Object.fromEntries(SIDE_CHAINED.map((tag) => [tag, { SideChain: 'Audio' }])),
  Roar: { AudioSideChain: 'Audio', MidiSideChain: 'Midi' },
}

/**
 * Builds on what all devices begin with, then adds the entries of FIRST and an unconnected routing
 * for each input. AutoFilter, for example, gets "AudioIn/None" below SideChain, while Roar gets
 * one audio and one MIDI input.
 */
export function newDevice(tag: string): XmlElement {
  const device = completed(deviceElement(tag))
  for (const [input, signal] of Object.entries(INPUTS[tag] ?? {}))
    fillRouting(device.make(`${input}/RoutedInput/Routable`), `${signal}In/None`, 'No Output')
  // An Eq8 carries a whole analyzer device as its last child. The call goes only one level deep,
  // because the analyzer's own tag isn't Eq8.
  if (tag === 'Eq8') device.kids.push(newDevice('SpectrumAnalyzer'))
  return device
}

/** An older Live's device has what is new once this Live has opened it. */
export function completed(device: XmlElement): XmlElement {
  // Changes the device in place and returns the same element.
  for (const entry of FIRST[device.tag]?.split(/,\s*/) ?? []) {
    const [path, value] = entry.split('=') as [string, string]
    // Only a path that is absent gets the value, so settings that came from a file survive and a
    // second run changes nothing. In "LegacyGain/Manual=0" the path is "LegacyGain/Manual", so a
    // LegacyGain that already has its Manual stays untouched.
    if (!device.at(path)) device.put({ [path]: scalarOf(value) })
  }
  return device
}
