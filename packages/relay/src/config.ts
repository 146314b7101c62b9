// The relay's settings, read from its command line and the environment. An embedding program builds
// the same record, with an environment of its own.
import { parseArgs } from 'node:util'
import { DEFAULT_RELAY_PORT } from '@vantoro/core'
import manifest from '../../../package.json' with { type: 'json' }
import { FORMATS, LEVEL_NAMES } from './logger.ts'
import type { LogFormat, LogLevel } from './logger.ts'

const RELAY_VERSION = manifest.version
export const DEFAULT_SITE_URL = 'https://vantoro.example'

const MIB = 1024 * 1024
const HIGHEST_PORT = 65_535

export interface RelayConfig {
  version: string
  /** "0.0.0.0" and "::" listen on every interface. */
  host: string
  /** 0 takes any free port. */
  port: number
  /** ":memory:" touches no disk. */
  dataDir: string
  /** The base of every link handed out; null takes an address of this computer. */
  publicUrl: string | null
  /** Where the relay's pages send people for the app. */
  siteUrl: string
  createToken: string | null
  metricsToken: string | null
  maxBlobBytes: number
  /** Disk space that uploads leave free; 0 or absent keeps none. */
  minFreeBytes?: number
  /** 0 or absent keeps unused sessions forever. */
  roomTtlDays?: number
  logLevel: LogLevel
  /** Absent lets the logger choose. */
  logFormat?: LogFormat | undefined
  allowedOrigins: string[]
  /** 0 means no limit. */
  maxConnectionsPerIp: number
  trustProxy: boolean
  maxRooms: number
  /** Every batch reaches the disk before anyone sees it. */
  durable?: boolean
}

type Environment = Record<string, string | undefined>

/** Thrown by `loadConfig` when the command line asks for help. */
export class HelpRequested extends Error {
  override readonly name = 'HelpRequested'

  constructor() {
    super('help requested')
  }
}

export function loadConfig(
  args: readonly string[] = process.argv.slice(2),
  env: Environment = process.env,
): RelayConfig {
  const options = readOptions(args)
  if (options.help) throw new HelpRequested()

  const port = readPort(options.port ?? env.KESTRIN_PORT ?? env.PORT ?? String(DEFAULT_RELAY_PORT))
  const maxBlobBytes = Math.round(readMegabytes(env.KESTRIN_MAX_FILE_MB ?? '10240') * MIB)
  const minFreeBytes = count('KESTRIN_MIN_FREE_MB', env.KESTRIN_MIN_FREE_MB ?? '1024') * MIB
  const roomTtlDays = count('KESTRIN_ROOM_TTL_DAYS', env.KESTRIN_ROOM_TTL_DAYS ?? '0')
  const maxRooms = count('KESTRIN_MAX_ROOMS', env.KESTRIN_MAX_ROOMS ?? '10000')
  if (maxRooms < 1) throw new Error(`KESTRIN_MAX_ROOMS must be at least 1 (got "${maxRooms}")`)

  const publicUrl = options['public-url'] || env.KESTRIN_PUBLIC_URL
  return {
    version: RELAY_VERSION,
    host: options.host || env.KESTRIN_HOST || '0.0.0.0',
    port,
    dataDir: options.data || env.KESTRIN_DATA_DIR || 'data',
    publicUrl: publicUrl ? httpUrl('the public URL', publicUrl) : null,
    siteUrl: httpUrl('KESTRIN_SITE_URL', env.KESTRIN_SITE_URL || DEFAULT_SITE_URL),
    createToken: env.KESTRIN_CREATE_TOKEN || null,
    metricsToken: env.KESTRIN_METRICS_TOKEN || null,
    maxBlobBytes,
    minFreeBytes,
    roomTtlDays,
    logLevel: oneOf(
      'the log level',
      options['log-level'] ?? env.KESTRIN_LOG_LEVEL ?? 'info',
      LEVEL_NAMES,
    ),
    logFormat: env.KESTRIN_LOG_FORMAT
      ? oneOf('KESTRIN_LOG_FORMAT', env.KESTRIN_LOG_FORMAT, FORMATS)
      : undefined,
    allowedOrigins: (env.KESTRIN_ALLOWED_ORIGINS ?? '')
      .split(',')
      .map((origin) => origin.trim())
      .filter((origin) => origin !== ''),
    maxConnectionsPerIp: count(
      'KESTRIN_MAX_CONNECTIONS_PER_IP',
      env.KESTRIN_MAX_CONNECTIONS_PER_IP ?? '64',
    ),
    trustProxy: flag('KESTRIN_TRUST_PROXY', env.KESTRIN_TRUST_PROXY ?? ''),
    maxRooms,
    durable: flag('KESTRIN_DURABLE', env.KESTRIN_DURABLE ?? ''),
  }
}

/** A whole configuration for a relay inside another program that touches no disk. */
export function testConfig(overrides: Partial<RelayConfig> = {}): RelayConfig {
  return {
    version: '0.1.0-test',
    host: '127.0.0.1',
    port: 0,
    dataDir: ':memory:',
    publicUrl: null,
    siteUrl: DEFAULT_SITE_URL,
    createToken: null,
    metricsToken: null,
    maxBlobBytes: 64 * MIB,
    logLevel: 'silent',
    logFormat: 'json',
    allowedOrigins: [],
    maxConnectionsPerIp: 64,
    trustProxy: false,
    maxRooms: 10_000,
    ...overrides,
  }
}

function readOptions(args: readonly string[]) {
  try {
    return parseArgs({
      args: [...args],
      options: {
        host: { type: 'string' },
        port: { type: 'string', short: 'p' },
        data: { type: 'string' },
        'public-url': { type: 'string' },
        'log-level': { type: 'string' },
        help: { type: 'boolean', short: 'h' },
      },
    }).values
  } catch (error) {
    throw new Error(`${(error as Error).message} (see --help)`, { cause: error })
  }
}

function readPort(raw: string): number {
  const port = Number(raw)
  if (!/^\d+$/.test(raw.trim()) || port > HIGHEST_PORT) {
    throw new Error(`the port must be a number from 0 to ${HIGHEST_PORT} (got "${raw}")`)
  }
  return port
}

function readMegabytes(raw: string): number {
  const megabytes = Number(raw)
  if (!Number.isFinite(megabytes) || megabytes <= 0) {
    throw new Error(`KESTRIN_MAX_FILE_MB must be a positive number of megabytes (got "${raw}")`)
  }
  return megabytes
}

function count(what: string, raw: string): number {
  if (!/^\d+$/.test(raw.trim())) throw new Error(`${what} must be a whole number (got "${raw}")`)
  return Number(raw)
}

const FLAGS = new Map([
  ...['1', 'true', 'yes', 'on'].map((word) => [word, true] as const),
  ...['', '0', 'false', 'no', 'off'].map((word) => [word, false] as const),
])

function flag(what: string, raw: string): boolean {
  const value = FLAGS.get(raw.trim().toLowerCase())
  if (value === undefined) throw new Error(`${what} must be 1 or 0 (got "${raw}")`)
  return value
}

function oneOf<T extends string>(what: string, value: string, allowed: readonly T[]): T {
  const found = allowed.find((word) => word === value)
  if (found === undefined) {
    throw new Error(`${what} must be one of ${allowed.join(', ')} (got "${value}")`)
  }
  return found
}

function httpUrl(what: string, value: string): string {
  const url = URL.parse(value)
  if (!url) {
    throw new Error(`${what} must be a URL like https://relay.example.com (got "${value}")`)
  }
  if (url.protocol !== 'http:' && url.protocol !== 'https:') {
    throw new Error(`${what} must start with http:// or https:// (got "${value}")`)
  }
  return value.replace(/\/+$/, '')
}
