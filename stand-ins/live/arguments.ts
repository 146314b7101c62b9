// The command line: a switch for each option, as "--slow-apply-ticks 3" is `slowApplyTicks: 3`.
import { homedir } from 'node:os'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { isPlainObject, parseJson } from '@vantoro/core'
import { oneOf, type LiveOptions } from './options.ts'
import { FEATURES, SERVICES, STATES } from './script/features.ts'

type Kind = 'flag' | 'text' | 'number' | 'list'

const KEEP_VIEW = FEATURES.filter((feature) => feature.startsWith('keep-view'))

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

/** Switches that mean something else than an option of their name. */
const OTHERS = {
  quiet: 'flag',
  edition: 'text',
  packs: 'text',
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
  player: 'flag',
  'vst3-plugins': 'list',
  'one-instrument': 'flag',
} satisfies Record<string, Kind>

const KINDS: Record<string, Kind> = { ...PLAIN, ...OTHERS }

/** Switches that the app can pass and this Live doesn't play, with what comes nearest. */
const NOT_PLAYED: Record<string, string> = {
  'native-automation-gen': '--native-gen',
  'native-undo-gen': '--native-gen',
  'native-capture-gen': '--native-gen',
  program: '--live-program and --edition',
  'stopped-time-lag': 'the lever "late"',
}

const camelCase = (name: string): string =>
  name.replace(/-(\w)/g, (_, c: string) => c.toUpperCase())

function read(name: string, value: string | boolean | undefined): unknown {
  if (typeof value !== 'string') return value
  if (KINDS[name] === 'list') return value.split(',')
  if (KINDS[name] !== 'number') return value
  if (!(Number(value) >= 0)) throw new Error(`--${name} takes a number`)
  return Number(value)
}

function readSwitches(line: readonly string[]): Record<string, unknown> {
  for (const [name, nearest] of Object.entries(NOT_PLAYED)) {
    if (line.includes(`--${name}`)) throw new Error(`--${name} isn't simulated: see ${nearest}`)
  }
  const switches = Object.entries(KINDS).map(([name, kind]) => [
    name,
    { type: kind === 'flag' ? 'boolean' : 'string' } as const,
  ])
  const parsed = parseArgs({ args: [...line], options: Object.fromEntries(switches) })
  const values = Object.entries(parsed.values as Record<string, string | boolean>)
  return Object.fromEntries(values.map(([name, value]) => [name, read(name, value)]))
}

function readPacks(text: string): unknown {
  const packs = parseJson(text)
  const isPack = (pack: unknown): boolean =>
    Array.isArray(pack) && pack.length === 2 && pack.every((part) => typeof part === 'string')
  if (isPlainObject(packs) && Object.values(packs).every(isPack)) return packs
  throw new Error('--packs takes JSON: {"<id>": ["<folder>", "<name>"]}')
}

export interface Arguments {
  options: LiveOptions
  quiet: boolean
}

/** Throws for a switch that would have no effect. */
export function readArguments(line: readonly string[]): Arguments {
  const values = readSwitches(line)
  const list = (name: string): string[] => (values[name] ?? []) as string[]
  const options: Record<string, unknown> = {
    discoveryFile: join(homedir(), '.kestrin', 'bridge.json'),
  }
  for (const name of [...Object.keys(PLAIN), 'edition']) {
    if (values[name] !== undefined) options[camelCase(name)] = values[name]
  }
  if (values.demo && (values.tracks ?? values.returns) !== undefined) {
    throw new Error('--demo brings its own tracks and returns')
  }
  const effects = values['ui-effects']
  if (effects !== undefined) oneOf('--ui-effects', effects, ['selects'])
  if (typeof values.packs === 'string') options.packs = readPacks(values.packs)
  options.plugins = [...list('plugins'), ...list('vst3-plugins')]
  options.lacks = [...list('lacks'), ...(values['no-keep-view'] ? KEEP_VIEW : [])]
  const { nativeHelper = 'ready' } = options
  const state = STATES.find((known) => known === nativeHelper) ?? 'unsupported'
  const states = SERVICES.map((service) => [
    service,
    values[`native-${service}`] ? state : 'unsupported',
  ])
  options.services = Object.fromEntries(states)
  options.player = values.player === true
  options.habits = {
    insertJoinsGroup: values['insert-joins-group'] === true,
    selects: values['no-keep-view'] === true || effects !== undefined,
    ...(values['one-instrument'] === true && { chain: true }),
  }
  return { options: options as LiveOptions, quiet: values.quiet === true }
}
