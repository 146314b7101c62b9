// What each minor release of Live 12 added, and so what an older Live lacks.
import { compareLiveVersions, minorOf, parseLiveVersion } from './live-version.ts'

export interface Addition {
  /** As the person reads it. */
  what: string
  /** The classes that a new device has in a Set. */
  classes: readonly string[]
}

export interface LiveMinor {
  minor: string
  released: string
  last: string
  /** The first and the last number of its Set format. */
  translators: readonly [number, number]
  added: readonly Addition[]
}

const added = (what: string, ...classes: string[]): Addition => ({ what, classes })

const LIVE_12: readonly LiveMinor[] = [
  {
    minor: '12.0',
    released: '2024-03-05',
    last: '12.0.25',
    translators: [12000, 12049],
    added: [],
  },
  {
    minor: '12.1',
    released: '2024-10-08',
    last: '12.1.11',
    translators: [12101, 12120],
    added: [
      added('Drum Sampler', 'DrumCell'),
      added('Auto Shift', 'AutoShift'),
      added('the new Limiter and Saturator'),
      added('the MIDI tools Chop, Glissando, LFO and the filters'),
      added('a scale on audio clips'),
    ],
  },
  {
    minor: '12.2',
    released: '2025-06-11',
    last: '12.2.7',
    translators: [12200, 12205],
    added: [
      added('the new Auto Filter', 'AutoFilter2'),
      added("Roar's new routing, filter and sidechains"),
      added("Meld's Chord oscillator"),
      added("Drum Sampler's Envelope Follows Pitch"),
    ],
  },
  {
    minor: '12.3',
    released: '2025-11-25',
    last: '12.3.8',
    translators: [12300, 12300],
    added: [added('Auto Pan-Tremolo', 'AutoPan2')],
  },
  {
    minor: '12.4',
    released: '2026-05-05',
    last: '12.4.16',
    translators: [12400, 12402],
    added: [
      added('the new Erosion', 'Erosion2'),
      added("Chorus-Ensemble's Time and Taps"),
      added("Delay's new LFO"),
      added("Wavetable's 16 voices"),
      added('Link Audio'),
    ],
  },
]

export function liveMinorOf(text: unknown): LiveMinor | null {
  const version = parseLiveVersion(text)
  const minor = version && minorOf(version)
  return LIVE_12.find((row) => row.minor === minor) ?? null
}

/** What a Live of the older version lacks against the newer one. */
export function additionsBetween(older: unknown, newer: unknown): Addition[] {
  const [from, to] = [parseLiveVersion(older), parseLiveVersion(newer)]
  if (!from || !to || compareLiveVersions(from, to) >= 0) return []
  return LIVE_12.filter(({ minor }) => {
    const first = parseLiveVersion(minor)!
    return (
      first.parts[0] === from.parts[0] &&
      compareLiveVersions(first, from) > 0 &&
      compareLiveVersions(first, to) <= 0
    )
  }).flatMap((row) => row.added)
}

function additionOf(deviceClass: string): { minor: string; what: string } | null {
  for (const { minor, added: additions } of LIVE_12) {
    const addition = additions.find(({ classes }) => classes.includes(deviceClass))
    if (addition) return { minor, what: addition.what }
  }
  return null
}

/** The minor release that brought the device; null for one that no Live 12 lacks. */
const deviceSince = (deviceClass: string): string | null => additionOf(deviceClass)?.minor ?? null

const addedDeviceName = (deviceClass: string): string =>
  additionOf(deviceClass)?.what ?? deviceClass

/** Null when the version isn't known. */
function deviceExistsIn(deviceClass: string, text: unknown): boolean | null {
  const since = parseLiveVersion(deviceSince(deviceClass))
  if (!since) return true
  const version = parseLiveVersion(text)
  return version && compareLiveVersions(version, since) >= 0
}

/** Why a device of the session isn't made in this Live; null when it can be. */
export function missingDeviceMessage(
  where: string,
  deviceClass: string,
  version: unknown,
): string | null {
  if (deviceExistsIn(deviceClass, version) !== false) return null
  const since = deviceSince(deviceClass)
  return (
    `${where} is ${addedDeviceName(deviceClass)}, which Live ${since} added: your Live ` +
    `${String(version)} hasn't got it, so it isn't made here. It stays in the session for ` +
    `everyone, and your Live plays the track without it. Update Live to ${since} or later to have it.`
  )
}
