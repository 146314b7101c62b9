// How a plug-in's knobs and controllers move over one render, and why a render may not be exact.
import type { Pass } from '../notes/types.ts'

/** The control points of a cubic Bézier curve from (0, 0) to (1, 1). */
export type CurveShape = readonly [c1x: number, c1y: number, c2x: number, c2y: number]

/** Lists of them are sorted by beat; two at one beat are a jump. */
export interface CurvePoint {
  beat: number
  value: number
  /** Of the segment that begins here, when it is curved. */
  shape?: CurveShape
}

export interface SignatureChange {
  beat: number
  num: number
  den: number
}

export interface SongTiming {
  tempo: number
  sigNum: number
  sigDen: number
}

/** Tempo and signature are those at the song's start. */
export interface SongTime extends SongTiming {
  /** Absent when the tempo never changes. */
  tempoMap?: CurvePoint[] | undefined
  sigMap?: SignatureChange[] | undefined
  loop?: { start: number; end: number; on: boolean } | undefined
}

/** Where an automation target lands in a chain of plug-ins. */
export interface KnobPlace {
  /** The plug-in's index in the chain. */
  at: number
  /** The on switch, the plug-in's own parameter id, or undefined when the session can't tell. */
  id: 'on' | number | undefined
  min: number
  max: number
  stepped: boolean
  /** A value from 0 to 127 is first placed into this range. */
  from?: readonly [low: number, high: number] | undefined
  /** The target moves the plug-in in a way that can't be rendered. */
  why?: string
}

export interface KnobCurve {
  deviceId: string
  /** 0 for the on switch. */
  id: number
  /** Continuous, with steps, on or off, or the device's on switch. */
  kind: 'f' | 'e' | 'b' | 'o'
  /** Values are in the knob's own range from 0 to 1. */
  points: CurvePoint[]
}

export interface ControllerCurve {
  ch: number
  /** -2 is pitch bend and -1 channel pressure. */
  ctl: number
  /** Values are in MIDI units. */
  points: CurvePoint[]
}

export interface InexactReason {
  /** The first plug-in of the chain whose render is affected. */
  index: number
  /** A clause of a notice. */
  why: string
}

/** What a rack's target does to a plug-in inside the rack. */
export type KnobHit =
  | { deviceId: string; why: string }
  | {
      deviceId: string
      id: number
      kind: 'f' | 'e' | 'b'
      max: number
      from?: readonly [low: number, high: number] | undefined
      /** It is the plug-in's on switch. */
      on?: boolean | undefined
    }

export interface InnerTargets {
  /** Undefined when the target concerns no rack around a plug-in of the chain. */
  of(target: string): readonly KnobHit[] | undefined
}

export interface ClipCurves {
  arrangement: boolean
  startBeat: number
  params: KnobCurve[]
  passes: Pass[]
  renderBeats: number
  /** How long the sound may ring on after the clip. */
  ringBeats: number
}

export interface EffectExact {
  startBeat: number
  params: KnobCurve[]
  inexact: InexactReason[]
  /** A Session clip in a song with a tempo map: Live plays it at one tempo. */
  steady: boolean
}
