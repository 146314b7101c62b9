// A track's devices, seen as the plug-ins that a render plays and as the units that Live plays.
import type { DocNode, FileRef } from '@vantoro/core'
import type { InnerPlugin } from '../../context/index.ts'
import type { PluginFormat } from '../../live/index.ts'

export type { PluginFormat }

export interface ChainPlugin {
  deviceId: string
  name: string
  format: PluginFormat
  pluginId: string
  state: FileRef
}

export type RenderChain =
  | { kind: 'none' }
  /** "pending" waits for a plug-in's sound to be shared. */
  | { kind: 'unsupported' | 'pending'; reason: string; trackId: string; instrumentId: string }
  /** The instrument comes first; `rest` are the devices after the row of plug-ins. */
  | { kind: 'ok'; trackId: string; plugins: ChainPlugin[]; rest: DocNode[] }

export type UnitKind = 'instrument' | 'audio_effect' | 'midi_effect' | 'unknown'
export type BusKind = 'main' | 'return' | 'group'

/** A plug-in that the document records inside a rack. */
export interface InnerSound {
  rack: string
  sig: string
  path: string
  kind: UnitKind
  pluginId: string
  state: FileRef
  name?: string
  /** Its state word. */
  said: string
}

/** A device, a plug-in inside a rack, or the sound that arrives at such a plug-in. */
export interface ChainUnit {
  deviceId: string
  className: string
  kind: UnitKind
  name: string
  plugin: boolean
  pluginId?: string | undefined
  /** Changes exactly when the unit's sound does. */
  key: string
  inner?: { rack: string; path: string; arrives?: true }
}

export interface OkLiveChain {
  kind: 'ok'
  trackId: string
  /** In signal order: the units inside a rack stand before the rack. */
  units: ChainUnit[]
  /** The first unit that makes the track's sound. */
  first: number
  /** An audio track or a bus. */
  audio: boolean
  bus?: BusKind
}

export type LiveChain = { kind: 'none' } | OkLiveChain

/** A plug-in inside a rack as this computer's Live has it. */
export interface InnerHere {
  rackId: string
  path: string
  arrives: boolean
  /** Live has the rack. */
  rack: boolean
  plugin?: InnerPlugin | undefined
}

export interface PlayerPlace {
  /** Live's id of the device or the rack. */
  after: string
  inner?: string
  key: string
}
