// The command line of the virtual Live: each switch is its option's name in lower case, with hyphens
// between its words.

type Pack = readonly [folder: string, name: string]

export interface VirtualLiveSwitches {
  demo?: boolean
  tracks?: number
  maxTracks?: number
  returns?: number
  quiet?: boolean
  setFile?: string
  token?: string
  insertJoinsGroup?: boolean
  uiEffects?: string
  /** False: commands move Live's view. */
  keepView?: boolean
  flashFile?: string
  peersFile?: string
  nativeFades?: boolean
  nativeFadesDelay?: number
  nativeGen?: number
  nativeHelper?: string
  nativeAutomation?: boolean
  nativeAutomationGen?: number
  nativeDevices?: boolean
  nativeUndo?: boolean
  nativeUndoGen?: number
  localView?: boolean
  player?: boolean
  playerDir?: string
  playerVersion?: string
  plugins?: readonly string[]
  pluginList?: string
  pluginFormatsOff?: readonly string[]
  deadPlugins?: readonly string[]
  noMax?: boolean
  nativeTexts?: boolean
  oneInstrument?: boolean
  nativeTextsPerStep?: number
  nativeCapture?: boolean
  nativeKnobs?: boolean
  nativeCaptureGen?: number
  vst3Plugins?: readonly string[]
  maxLoadSeconds?: number
  slowApplyTicks?: number
  linksLimited?: boolean
  edition?: string
  program?: string
  liveVersion?: string
  liveProgram?: string
  /** By the pack's id. */
  packs?: Readonly<Record<string, Pack>>
  olderSet?: boolean
  discoveryFile?: string
  songLengthLimit?: number
  stoppedTimeLag?: number
}

/**
 * flag: no value, given when the option is true. value: given unless it is empty or 0. number: given
 * whenever it is set. list: joined with commas, given unless it is empty.
 */
type Form = 'flag' | 'value' | 'number' | 'list' | 'keepView' | 'packs'

const SWITCHES: { readonly [Name in keyof VirtualLiveSwitches]-?: Form } = {
  demo: 'flag',
  tracks: 'value',
  maxTracks: 'value',
  returns: 'number',
  quiet: 'flag',
  setFile: 'value',
  token: 'value',
  insertJoinsGroup: 'flag',
  uiEffects: 'value',
  keepView: 'keepView',
  flashFile: 'value',
  peersFile: 'value',
  nativeFades: 'flag',
  nativeFadesDelay: 'value',
  nativeGen: 'value',
  nativeHelper: 'value',
  nativeAutomation: 'flag',
  nativeAutomationGen: 'value',
  nativeDevices: 'flag',
  nativeUndo: 'flag',
  nativeUndoGen: 'value',
  localView: 'flag',
  player: 'flag',
  playerDir: 'value',
  playerVersion: 'value',
  plugins: 'list',
  pluginList: 'value',
  pluginFormatsOff: 'list',
  deadPlugins: 'list',
  noMax: 'flag',
  nativeTexts: 'flag',
  oneInstrument: 'flag',
  nativeTextsPerStep: 'value',
  nativeCapture: 'flag',
  nativeKnobs: 'flag',
  nativeCaptureGen: 'number',
  vst3Plugins: 'list',
  maxLoadSeconds: 'value',
  slowApplyTicks: 'value',
  linksLimited: 'flag',
  edition: 'value',
  program: 'value',
  liveVersion: 'value',
  liveProgram: 'value',
  packs: 'packs',
  olderSet: 'flag',
  discoveryFile: 'value',
  songLengthLimit: 'number',
  stoppedTimeLag: 'value',
}

export function virtualLiveArguments(options: VirtualLiveSwitches): string[] {
  return Object.entries(SWITCHES).flatMap(([name, form]) => {
    const value = options[name as keyof VirtualLiveSwitches]
    const option = `--${name.replaceAll(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}`
    switch (form) {
      case 'flag':
        return value === true ? [option] : []
      case 'keepView':
        return value === false ? ['--no-keep-view'] : []
      case 'value':
        return value ? [option, String(value as string | number)] : []
      case 'number':
        return value === undefined ? [] : [option, String(value as string | number)]
      case 'list':
        return Array.isArray(value) && value.length > 0 ? [option, value.join(',')] : []
      case 'packs':
        return value ? [option, JSON.stringify(value)] : []
    }
  })
}
