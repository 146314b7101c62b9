// Reads from a rack's preset which knobs the plug-ins inside it show, and which macros move them.
import { attr, scanXml } from '../../live/index.ts'
import { fieldNumber } from '../taps/tap-index.ts'

/** The channel under which Live stores a macro mapping. */
const MACRO_CHANNEL = 16
const PLUGIN_PRESETS = new Set(['Vst3Preset', 'VstPreset', 'AuPreset'])
/** With the macros. Far more than a rack has: a collaborator's preset of 60 KB can name millions. */
const MOST_KNOBS = 2 ** 15
const KNOB_TYPES = new Map<string | null, KnobType>([
  ['PluginFloatParameter', 'f'],
  ['PluginBoolParameter', 'b'],
])

type KnobType = 'f' | 'b' | 'e'

/** The values at macro 0 and at macro 127; NaN where the file doesn't say. */
export interface MacroRange {
  min: number
  max: number
}

export interface RackKnob {
  id: number
  type: KnobType
  macro?: MacroRange & { index: number }
}

/** A nested rack's macro `index` follows the macro `outer` of the rack around it. */
export interface MacroMapping extends MacroRange {
  index: number
  outer: number
}

export interface RackKnobEntry {
  knobs: RackKnob[]
  /** The macro that switches the device on and off. */
  power?: number
  macros?: MacroMapping[]
}

/** By the path of a device inside the rack. */
export type RackKnobMap = Map<string, RackKnobEntry>

/** An open element: `child` gives the frame of an element in it, when that is of interest. */
interface Frame {
  child?: (name: string, attrs: string) => Frame | void
  end?: () => void
}

interface ReadKnob extends MacroRange {
  visual: number
  id: number
  type: KnobType
  macro: number
}

const numberIn = (attrs: string, name = 'Value'): number => fieldNumber(attr(attrs, name) ?? '')
const isIndex = (value: number): boolean => Number.isInteger(value) && value >= 0
const below = (path: string, part: string | number): string =>
  path ? `${path}.${part}` : `${part}`
const newKnob = (visual = NaN, id = NaN): ReadKnob => ({
  visual,
  id,
  type: 'f',
  macro: -1,
  min: NaN,
  max: NaN,
})
const rangeIn = (attrs: string): MacroRange => ({
  min: numberIn(attrs, 'Min'),
  max: numberIn(attrs, 'Max'),
})

const rangeFrame = (range: MacroRange): Frame => ({
  child(name, attrs) {
    if (name === 'Min') range.min = numberIn(attrs)
    if (name === 'Max') range.max = numberIn(attrs)
  },
})

const only = (wanted: string, frame: () => Frame): Frame => ({
  child: (name) => (name === wanted ? frame() : undefined),
})

const knobFrame = (knob: ReadKnob): Frame => ({
  child(name, attrs) {
    if (name === 'VisualIndex') knob.visual = numberIn(attrs)
    if (name === 'ParameterId') knob.id = numberIn(attrs)
    if (name === 'MacroControlIndex') knob.macro = numberIn(attrs)
    if (name === 'Type') knob.type = KNOB_TYPES.get(attr(attrs, 'Value')) ?? 'e'
    return name === 'MidiControllerRange' ? only(name, () => rangeFrame(knob)) : undefined
  },
})

function macroFrame(index: number, macros: MacroMapping[]): Frame {
  const range = { min: NaN, max: NaN }
  const key = new Map<string, string>()
  const keyFrame: Frame = { child: (name, attrs) => void key.set(name, attr(attrs, 'Value') ?? '') }
  return {
    child: (name) =>
      name === 'KeyMidi'
        ? keyFrame
        : name === 'MidiControllerRange'
          ? rangeFrame(range)
          : undefined,
    end() {
      const outer = fieldNumber(key.get('NoteOrController'))
      const isMacro =
        fieldNumber(key.get('Channel')) === MACRO_CHANNEL && key.get('IsNote') !== 'true'
      if (isMacro && !key.get('PersistentKeyString') && isIndex(outer))
        macros.push({ index, outer, ...range })
    },
  }
}

class RackReader {
  readonly map: RackKnobMap = new Map()
  private room = MOST_KNOBS

  rack(path: string): Frame {
    return {
      child: (name) => {
        if (name === 'Device') return this.wrapper(path)
        const prefix = name === 'BranchPresets' ? '' : name === 'ReturnBranchPresets' ? 'r' : null
        let chains = 0
        return prefix === null
          ? undefined
          : { child: () => this.chain(below(path, `${prefix}${chains++}`)) }
      },
    }
  }

  private chain(path: string): Frame {
    let own = 0
    return {
      child: (name) => {
        if (name === 'AbletonDevicePreset') return this.entry(name, below(path, own++))
        let devices = 0
        return name === 'DevicePresets'
          ? { child: (kind) => this.entry(kind, below(path, devices++)) }
          : undefined
      },
    }
  }

  private entry(kind: string, path: string): Frame {
    if (kind === 'GroupDevicePreset') return this.rack(path)
    if (!PLUGIN_PRESETS.has(kind)) return only('Device', () => this.wrapper(path))
    const knobs: ReadKnob[] = []
    let power = NaN
    const nextKnob = (): Frame => knobFrame(knobs[knobs.push(newKnob()) - 1]!)
    return {
      child: (name, attrs) => {
        if (name === 'PowerMacroControlIndex') power = numberIn(attrs)
        if (name === 'Device') return this.wrapper(path)
        return name === 'ParameterSettings' ? only('PluginParameterSettings', nextKnob) : undefined
      },
      end: () => this.write(path, knobs, power),
    }
  }

  private wrapper(path: string): Frame {
    let children = 0
    return {
      child: (name, attrs) => (children++ === 0 ? this.device(name, attrs, path) : undefined),
    }
  }

  private device(kind: string, attrs: string, path: string): Frame {
    const isPlugin = kind === 'PluginDevice' || kind === 'AuPluginDevice'
    let own: Frame = {}
    if (path && kind.endsWith('GroupDevice')) own = this.nestedRack(path)
    if (path && isPlugin) own = this.plugin(path, attr(attrs, 'Shown') ?? '')
    let [chains, returns] = [0, 0]
    return {
      ...own,
      child: (name, inner) => {
        if (name === 'Chain') return this.chain(below(path, chains++))
        return name === 'ReturnChain'
          ? this.chain(below(path, `r${returns++}`))
          : own.child?.(name, inner)
      },
    }
  }

  private nestedRack(path: string): Frame {
    const macros: MacroMapping[] = []
    return {
      child(name, attrs) {
        const named = name === 'Param' && /^Macro (\d+)$/.exec(attr(attrs, 'Name') ?? '')
        const outer = named ? numberIn(attrs, 'Macro') : NaN
        if (named && Number.isInteger(outer))
          macros.push({ index: Number(named[1]) - 1, outer, ...rangeIn(attrs) })
        const control = /^MacroControls\.(\d+)$/.exec(name)
        return control ? macroFrame(Number(control[1]), macros) : undefined
      },
      end: () => {
        if (macros.length > 0 && !this.map.has(path)) this.keep(path, { knobs: [], macros })
      },
    }
  }

  private plugin(path: string, shown: string): Frame {
    const ids = shown.matchAll(/\S+/g).take(this.room)
    const knobs = Array.from(ids, ([id], visual) => newKnob(visual, Number(id)))
    let power = NaN
    return {
      child(name, attrs) {
        const [place, macro] = [numberIn(attrs, 'Index'), numberIn(attrs, 'Macro')]
        if (name !== 'Param' || !Number.isInteger(macro)) return
        if (place === 0) power = macro
        else Object.assign(knobs[place - 1] ?? {}, { macro, ...rangeIn(attrs) })
      },
      end: () => this.write(path, knobs, power),
    }
  }

  private write(path: string, read: readonly ReadKnob[], power: number): void {
    const knobs = read
      .filter(({ id, visual }) => Number.isInteger(id) && Number.isFinite(visual))
      .sort((a, b) => a.visual - b.visual)
      .map(({ id, type, macro, min, max }) => ({
        id,
        type,
        ...(isIndex(macro) && { macro: { index: macro, min, max } }),
      }))
    this.keep(path, { knobs, ...(isIndex(power) && { power }) })
  }

  private keep(path: string, entry: RackKnobEntry): void {
    const size = 1 + entry.knobs.length + (entry.macros?.length ?? 0)
    if (size > this.room) return
    this.room -= size
    this.map.set(path, entry)
  }
}

/** Throws when the text is no XML. */
export function rackKnobs(xml: string): RackKnobMap {
  const reader = new RackReader()
  const outside = (depth: number): Frame => ({
    child: (name) =>
      name === 'GroupDevicePreset' ? reader.rack('') : depth < 2 ? outside(depth + 1) : undefined,
  })
  const stack = [outside(0)]
  scanXml(xml, {
    open: (name, attrs) => void stack.push(stack.at(-1)?.child?.(name, attrs) ?? {}),
    close: () => stack.pop()?.end?.(),
  })
  return reader.map
}
