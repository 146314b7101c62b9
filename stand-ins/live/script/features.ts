// What this Remote Script can do, by the names that the welcome gives, and what it can't report or
// write when a part of it doesn't run.
import type { LiveObject } from '../set/objects.ts'

export const FEATURES: readonly string[] = `
  als-resync auto-shift automation capture-buses clip-edges clip-envelopes clip-groove clip-onsets
  clip-settings clip-to-track clip-watch device-hold device-matrices device-members device-presets
  device-reload device-samples device-tables device-watch dry-tap edition-counts envelope-loops fades
  flash flash-device flash-nested fx-records groove-default groove-files groove-pool helper-capture
  helper-waits keep-view keep-view-quiet keep-view-track lane-remove launch-sync live-modal locators
  looper-loops macro-variations mark max-blobs max-devices max-load max-maps max-objects max-params
  max-racks note-expression note-tools object-settings play-from-position playback-sync player-anywhere
  player-buses player-racks plugin-load plugin-player plugin-shadow plugin-state plugin-state-vst3 prefs
  presence rack-knobs render-now sampler-zones scene-return-order script-files set-contents set-point
  take-clip-delete take-lane-edits texts track-links track-retype track-structure transport tuning-system
  undo-keys undo-live warp-answer warps`
  .trim()
  .split(/\s+/)

/** The parts of the script that run inside Live's own code. */
export const SERVICES = [
  'fades',
  'automation',
  'devices',
  'undo',
  'texts',
  'capture',
  'knobs',
] as const
export type Service = (typeof SERVICES)[number]
export const STATES = ['ready', 'starting', 'outdated', 'lost', 'unsupported'] as const
export type ServiceState = (typeof STATES)[number]

export const DEVICE_FLAGS: readonly string[] = `
  export import tracks takeLanes takeClips mpe mpeTell links sceneMoves returnMoves pstate pstate3
  grooveFiles looper blobs capture captureVst2 plugins pluginsOpen clipWatch clipCopy
  clipCopyArrangement maxDevices texts textsMore tables matrices variations zones mxrefs mxrefs2 mxparams
  mxcreate onsets tuning`
  .trim()
  .split(/\s+/)

/** Flags of the welcome that depend on the part that reads settings. */
export const SETTING_FLAGS: readonly string[] = `
  fades clipSettings clipGroove clipEdges objectSettings returnSettings noteTools warpQuestion
  grooveDefault selectionQuiet selectionKept deviceSettings deviceClasses`
  .trim()
  .split(/\s+/)

/** Properties that only reach the script through one of its parts, and the feature that names them. */
const NEEDS: readonly (readonly [
  type: readonly LiveObject['type'][] | null,
  key: RegExp,
  feature: string,
  service: Service,
])[] = [
  [['clip'], /^fades$/, 'fades', 'fades'],
  [['clip'], /^ws:/, 'clip-settings', 'fades'],
  [['clip'], /^onsets$/, 'clip-onsets', 'devices'],
  [['note'], /^expr$/, 'note-expression', 'devices'],
  [['track'], /^frozen$/, 'track-structure', 'devices'],
  [['track'], /^link$/, 'track-links', 'devices'],
  [['song'], /^nt:/, 'note-tools', 'fades'],
  [['song'], /^defaultGroove/, 'groove-default', 'fades'],
  [
    ['song'],
    /^(?:quantize|crossfadeCurve|latencyCompensation|resetMidi|tuning)/,
    'object-settings',
    'fades',
  ],
  [['device'], /^(?:info|x:macro_(?:name|info)\.|c:[^:]+:info$)/, 'texts', 'texts'],
  [['device'], /^(?:vp:|_knobs$)/, 'plugin-state', 'knobs'],
  [['device'], /^(?:_pstate|_pcfg)$/, 'plugin-state', 'devices'],
  [['device'], /^(?:mx:|nm:|_mxread$|_nmread$|_nmload$)/, 'max-maps', 'devices'],
  [['device'], /^(?:x:mxparam\.|_mpsig$)/, 'max-params', 'devices'],
  [['device'], /^(?:x:variation|_mvread$)/, 'macro-variations', 'devices'],
  [['device'], /^(?:x:zone\.|_zsig$)/, 'sampler-zones', 'devices'],
  [['device'], /^_blobsig$/, 'max-blobs', 'devices'],
  [['device'], /^_loop$/, 'looper-loops', 'devices'],
  [['device'], /^_digest$/, 'device-presets', 'devices'],
  [['device'], /^(?:n:|c:|_n)/, 'rack-knobs', 'devices'],
  [['device'], /^x:/, 'device-members', 'fades'],
  [
    null,
    /^(?:delay|delaySamples|tuned|pre|bank|subBank|program|info|sendOn:.*|fa\..*|scale\..*)$/,
    'object-settings',
    'fades',
  ],
]

const runs = (state: ServiceState): boolean => state === 'ready' || state === 'starting'

/** Which properties the script reaches at all; the others it neither reports nor writes. */
export class PropertyAccess {
  /** Nothing is out of reach. */
  readonly whole: boolean
  private readonly lacks: ReadonlySet<string>
  private readonly states: Record<Service, ServiceState>
  /** Asked for every property of every note: patterns alone would take longer than all the rest. */
  private readonly known = new Map<LiveObject['type'], Map<string, boolean>>()

  constructor(lacks: readonly string[], states: Record<Service, ServiceState>) {
    this.lacks = new Set(lacks)
    this.states = { ...states }
    this.whole = lacks.length === 0 && Object.values(states).every(runs)
  }

  has({ type }: LiveObject, key: string): boolean {
    let keys = this.known.get(type)
    if (!keys) this.known.set(type, (keys = new Map()))
    let reached = keys.get(key)
    if (reached === undefined) keys.set(key, (reached = this.look(type, key)))
    return reached
  }

  private look(type: LiveObject['type'], key: string): boolean {
    const need = NEEDS.find(
      ([types, pattern]) => (!types || types.includes(type)) && pattern.test(key),
    )
    return !need || (!this.lacks.has(need[2]) && runs(this.states[need[3]]))
  }
}
