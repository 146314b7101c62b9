// The command line: a switch for each option, as "--slow-apply-ticks 3" is `slowApplyTicks: 3`.
import { homedir } from 'node:os'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import type { LiveOptions } from './options.ts'
import { SERVICES, STATES } from './script/features.ts'
import { PRODUCTS, type Product } from './rig.ts'

type Kind = 'flag' | 'text' | 'number' | 'list'

/** Switches that are an option of the same name. */
const PLAIN = {
  port: 'number',
  'tick-ms': 'number',
  demo: 'flag',
  tracks: 'number',
  'max-tracks': 'number',
  returns: 'number',
  'set-file': 'text',
  token: 'text',
  'flash-file': 'text',
  'peers-file': 'text',
  'native-fades-delay': 'number',
  'native-gen': 'number',
  'native-helper': 'text',
  'local-view': 'flag',
  plugins: 'list',
  packs: 'list',
  'no-max': 'flag',
  'max-load-seconds': 'number',
  'player-dir': 'text',
  'player-version': 'text',
  'plugin-list': 'text',
  'plugin-formats-off': 'list',
  'dead-plugins': 'list',
  'devices-off': 'list',
  lacks: 'list',
  'native-texts-per-step': 'number',
  'slow-apply-ticks': 'number',
  'links-limited': 'flag',
  'live-version': 'text',
  platform: 'text',
  'live-program': 'text',
  'older-set': 'flag',
  'discovery-file': 'text',
  'song-length-limit': 'number',
} satisfies Record<string, Kind>

/** Switches that mean something else than their option, or nothing to this Live yet. */
const OTHERS = {
  quiet: 'flag',
  edition: 'text',
  'insert-joins-group': 'flag',
  'no-keep-view': 'flag',
  'ui-effects': 'text',
  'native-fades': 'flag',
  'native-automation': 'flag',
  'native-devices': 'flag',
  'native-undo': 'flag',
  'native-texts': 'flag',
  'native-capture': 'flag',
  'native-knobs': 'flag',
  'native-automation-gen': 'number',
  'native-undo-gen': 'number',
  'native-capture-gen': 'number',
  player: 'flag',
  'vst3-plugins': 'list',
  'one-instrument': 'flag',
  program: 'text',
  'stopped-time-lag': 'number',
} satisfies Record<string, Kind>

const KINDS: Record<string, Kind> = { ...PLAIN, ...OTHERS }

const camelCase = (name: string): string =>
  name.replace(/-(\w)/g, (_, c: string) => c.toUpperCase())

function read(kind: Kind, value: string | boolean | undefined): unknown {
  if (typeof value !== 'string') return value
  if (kind === 'list') return value.split(',')
  return kind === 'number' ? Number(value) : value
}

export interface Arguments {
  options: LiveOptions
  quiet: boolean
}

export function readArguments(line: readonly string[]): Arguments {
  const switches = Object.entries(KINDS).map(([name, kind]) => [
    name,
    { type: kind === 'flag' ? 'boolean' : 'string' } as const,
  ])
  const parsed = parseArgs({ args: [...line], options: Object.fromEntries(switches) })
  const values = parsed.values as Record<string, string | boolean | undefined>
  const options: Record<string, unknown> = {
    discoveryFile: join(homedir(), '.kestrin', 'bridge.json'),
  }
  for (const [name, kind] of Object.entries(PLAIN)) {
    if (values[name] !== undefined) options[camelCase(name)] = read(kind, values[name])
  }
  if (PRODUCTS.includes(values.edition as Product)) options.edition = values.edition
  const plugins = [values.plugins, values['vst3-plugins']].filter(
    (list) => typeof list === 'string',
  )
  if (plugins.length > 0) options.plugins = plugins.flatMap((list) => list.split(','))
  const { nativeHelper = 'ready' } = options
  const state = STATES.find((known) => known === nativeHelper) ?? 'unsupported'
  const states = SERVICES.map((service) => [
    service,
    values[`native-${service}`] ? state : 'unsupported',
  ])
  options.services = Object.fromEntries(states)
  options.player = values.player === true
  options.habits = {
    ...(values['insert-joins-group'] && { insertJoinsGroup: true }),
    ...((values['no-keep-view'] || values['ui-effects']) && { selects: true }),
  }
  return { options: options as LiveOptions, quiet: values.quiet === true }
}
