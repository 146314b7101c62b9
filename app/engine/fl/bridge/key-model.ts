// Which key of FL's flat key space is which property of the session's document, and back.
import { SESSION_ID } from '../document.ts'
import type { FlNodeType } from '../document.ts'

export const SWITCHES = ['solo', 'transport', 'play', 'record', 'launch', 'metronome'] as const
export type SwitchName = (typeof SWITCHES)[number]
export type Together = Partial<Record<SwitchName, boolean>>

const SONG = new Set(
  `tempo mainvol swing mainpitch timesig mxcount arrs title author genre url comments ppq groups
   panlaw cliptrunc autoxfade fastdeclick autopdc autocomp sigmode links`.split(/\s+/),
)

const TRANSPORT_KEYS: { key: string; prop: string; by: SwitchName }[] = [
  { key: 'loopsel', prop: 'loopSel', by: 'transport' },
  { key: 'play', prop: 'playing', by: 'play' },
  { key: 'playpos', prop: 'playFrom', by: 'transport' },
  { key: 'playgo', prop: 'playGo', by: 'play' },
  { key: 'loopmode', prop: 'loopMode', by: 'play' },
  { key: 'rec', prop: 'recording', by: 'record' },
  { key: 'perfmode', prop: 'perfMode', by: 'launch' },
  { key: 'metro', prop: 'metronome', by: 'metronome' },
]

/** What a channel has in a pattern: FL's prefix, the property's first letter, the empty value. */
export const NOTE_KINDS = [
  { prefix: 'nt', letter: 'c', empty: [] },
  { prefix: 'lp', letter: 'l', empty: 0 },
  { prefix: 'pe', letter: 'e', empty: [] },
]

const FL_KINDS = new Map<string, FlNodeType>([
  ['mx', 'mixer'],
  ['pat', 'pattern'],
  ['pl', 'track'],
  ['cl', 'clips'],
  ['mk', 'markers'],
  ['pm', 'markers'],
])

const FILE_PROPS = ['sample', 'state'] as const
export const CHANNEL_KEY = /^ch\.([A-Za-z\d]+)\.([A-Za-z][A-Za-z\d]*)$/
const NUMBERED_KEY = /^([a-z]+)\.(\d+)\.([A-Za-z][A-Za-z\d]*)$/
const NOTE_KEY = /^(nt|lp|pe)\.(\d+)\.([A-Za-z\d]+)$/

export interface Place {
  id: string
  type: FlNodeType
  prop: string
  /** The channel that the key belongs to, for channel keys and note keys. */
  channel?: string
}

export const isFile = ({ type, prop }: Place): boolean =>
  type === 'channel' && FILE_PROPS.some((file) => file === prop)
export const isReadOnly = (prop: string): boolean => prop === 'kind' || prop === 'plugin'

export const namesPlugin = (prop: string): boolean => /^(plugin|fx\d+)$/.test(prop)

/** For a plug-in's knob, the key that names the plug-in. */
export function guardOf(key: string): string | undefined {
  const [, channel, slot] = /^(?:(ch\.[^.]+\.)|(mx\.\d+\.fx\d+))p\d+$/.exec(key) ?? []
  return channel ? `${channel}plugin` : slot
}

export class KeyModel {
  private readonly ids = new Map<string, string>()
  private readonly tokens = new Map<string, string>()
  private switches: Together

  constructor(switches: Together) {
    this.switches = { ...switches }
  }

  idOf(token: string): string | undefined {
    return this.ids.get(token)
  }

  tokOf(id: string): string | undefined {
    return this.tokens.get(id)
  }

  pairs(): [token: string, id: string][] {
    return [...this.ids]
  }

  map(token: string, id: string): void {
    this.ids.delete(this.tokens.get(id) ?? token)
    this.ids.set(token, id)
    this.tokens.set(id, token)
  }

  unmap(token: string): void {
    const id = this.ids.get(token)
    this.ids.delete(token)
    if (id !== undefined && this.tokens.get(id) === token) this.tokens.delete(id)
  }

  setTogether(switches: Together): void {
    this.switches = { ...this.switches, ...switches }
  }

  together(key: string): boolean {
    return TRANSPORT_KEYS.some((row) => row.key === key && this.isOn(row.by))
  }

  /** Undefined for a key that is not shared. */
  placeOf(key: string): Place | undefined {
    if (SONG.has(key)) return { id: SESSION_ID, type: 'session', prop: key }
    const transport = TRANSPORT_KEYS.find((row) => row.key === key)
    if (transport)
      return this.together(key)
        ? { id: SESSION_ID, type: 'session', prop: transport.prop }
        : undefined
    return this.channelPlace(key) ?? this.notePlace(key) ?? this.numberedPlace(key)
  }

  keyOf(id: string, prop: string): string | undefined {
    if (id === SESSION_ID)
      return SONG.has(prop)
        ? prop
        : TRANSPORT_KEYS.find((row) => row.prop === prop && this.isOn(row.by))?.key
    if (prop === 'solo' && !this.isOn('solo')) return undefined
    const token = this.tokOf(id)
    if (token) return `ch.${token}.${prop}`
    const [, prefix = '', n] = /^([a-z]+)(\d+)$/.exec(id) ?? []
    if (prefix === 'nt') {
      if (prop === 'g') return `pe.${n}.g`
      const kind = NOTE_KINDS.find(({ letter }) => prop.startsWith(letter))
      const owner = this.tokOf(prop.slice(1))
      return kind && owner ? `${kind.prefix}.${n}.${owner}` : undefined
    }
    return FL_KINDS.has(prefix) && !this.isSwitchedOff(prefix, prop)
      ? `${prefix}.${n}.${prop}`
      : undefined
  }

  private isOn(name: SwitchName): boolean {
    return this.switches[name] ?? (name === 'play' && this.isOn('transport'))
  }

  private isSwitchedOff(prefix: string, prop: string): boolean {
    if (prop === 'solo') return (prefix === 'ch' || prefix === 'mx') && !this.isOn('solo')
    return prefix === 'pl' && prop === 'live' && !this.isOn('launch')
  }

  private channelPlace(key: string): Place | undefined {
    const [, token = '', prop = ''] = CHANNEL_KEY.exec(key) ?? []
    const id = this.idOf(token)
    return id && !this.isSwitchedOff('ch', prop)
      ? { id, type: 'channel', prop, channel: id }
      : undefined
  }

  private notePlace(key: string): Place | undefined {
    const [, prefix, pattern, token = ''] = NOTE_KEY.exec(key) ?? []
    const id = `nt${pattern}`
    if (prefix === 'pe' && token === 'g') return { id, type: 'notes', prop: 'g' }
    const kind = NOTE_KINDS.find((row) => row.prefix === prefix)
    const channel = this.idOf(token)
    return kind && channel ? { id, type: 'notes', prop: kind.letter + channel, channel } : undefined
  }

  private numberedPlace(key: string): Place | undefined {
    const [, prefix = '', n, prop = ''] = NUMBERED_KEY.exec(key) ?? []
    const type = FL_KINDS.get(prefix)
    return type && !this.isSwitchedOff(prefix, prop)
      ? { id: `${prefix}${n}`, type, prop }
      : undefined
  }
}
