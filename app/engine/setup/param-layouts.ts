// Whether two Lives lay out a device's parameters alike.
import type { LiveInfo } from '@vantoro/core'
import { liveMinorOf } from './live-12.ts'
import { minorOf, parseLiveVersion } from './live-version.ts'

/** By device class, the Set formats that changed the order or the set of its parameters. */
const PARAM_LAYOUT_CHANGES: ReadonlyMap<string, readonly number[]> = new Map(
  Object.entries({
    AutoShift: [12119],
    Chorus2: [12401],
    Collision: [12001],
    Delay: [12401],
    DeviceKitFakeInstrument: [12001],
    DrumCell: [12109, 12117],
    Echo: [12117],
    InstrumentMeld: [12024, 12026, 12027, 12029, 12038, 12039, 12042, 12118],
    Limiter: [12109, 12117],
    LoungeLizard: [12001],
    MidiArpeggiator: [12010],
    MidiBranchMixerDevice: [12025, 12027, 12029],
    MidiChord: [12004, 12009, 12011],
    MidiNoteLength: [12049],
    MidiPitcher: [12004, 12006],
    MidiRandom: [12004],
    MidiScale: [12004],
    Resonator: [12201],
    Roar: [12009, 12010, 12021, 12029, 12047, 12202],
    Saturator: [12112, 12116, 12117],
    StringStudio: [12001],
    Transmute: [12201],
    UltraAnalog: [12001],
  }),
)

/** The number by which a Live's layouts are compared; null when it isn't known. */
export const paramFormatOf = (info: LiveInfo | null | undefined): number | null =>
  info?.format ?? liveMinorOf(info?.version)?.translators[1] ?? null

export function sameParamLayout(deviceClass: string, a: number | null, b: number | null): boolean {
  if (a === null || b === null) return true
  const [older, newer] = [Math.min(a, b), Math.max(a, b)]
  const changes = PARAM_LAYOUT_CHANGES.get(deviceClass) ?? []
  return !changes.some((change) => change > older && change <= newer)
}

/** Null when that isn't known. */
export function sameFormat(
  a: LiveInfo | null | undefined,
  b: LiveInfo | null | undefined,
): boolean | null {
  if (!a || !b) return null
  if (a.format !== undefined && b.format !== undefined) return a.format === b.format
  const [one, other] = [parseLiveVersion(a.version), parseLiveVersion(b.version)]
  return one && other && minorOf(one) !== minorOf(other) ? false : null
}
