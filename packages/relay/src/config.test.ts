import assert from 'node:assert/strict'
import { test } from 'node:test'
import manifest from '../../../package.json' with { type: 'json' }
import { type RelayConfig, loadConfig } from './config.ts'
import { RELAY_HELP } from './help.ts'

test('without options and variables a relay is open on port 8787', () => {
  assert.deepEqual(loadConfig([], {}), {
    version: manifest.version,
    host: '0.0.0.0',
    port: 8787,
    dataDir: 'data',
    publicUrl: null,
    siteUrl: 'https://vantoro.example',
    createToken: null,
    metricsToken: null,
    maxBlobBytes: 10_737_418_240,
    minFreeBytes: 1_073_741_824,
    roomTtlDays: 0,
    logLevel: 'info',
    logFormat: undefined,
    allowedOrigins: [],
    maxConnectionsPerIp: 64,
    trustProxy: false,
    maxRooms: 10_000,
    durable: false,
  })
})

test('options override variables', () => {
  const cases: [args: string, env: Record<string, string>, expected: Partial<RelayConfig>][] = [
    ['-p 65535', { KESTRIN_PORT: '1', PORT: '2' }, { port: 65_535 }],
    ['--port 0', {}, { port: 0 }],
    ['', { KESTRIN_PORT: ' 1 ', PORT: '2' }, { port: 1 }],
    ['', { PORT: '2' }, { port: 2 }],
    [
      '--host ::1 --data /d',
      { KESTRIN_HOST: 'h', KESTRIN_DATA_DIR: 'd' },
      { host: '::1', dataDir: '/d' },
    ],
    ['', { KESTRIN_HOST: '', KESTRIN_DATA_DIR: '' }, { host: '0.0.0.0', dataDir: 'data' }],
    [
      '--public-url https://a.example//',
      { KESTRIN_PUBLIC_URL: 'x' },
      { publicUrl: 'https://a.example' },
    ],
    ['--public-url=', { KESTRIN_PUBLIC_URL: 'http://a' }, { publicUrl: 'http://a' }],
    [
      '',
      { KESTRIN_PUBLIC_URL: '', KESTRIN_CREATE_TOKEN: '' },
      { publicUrl: null, createToken: null },
    ],
    ['--log-level silent', { KESTRIN_LOG_LEVEL: 'x' }, { logLevel: 'silent' }],
    ['', { KESTRIN_LOG_FORMAT: 'json' }, { logFormat: 'json' }],
    ['', { KESTRIN_MAX_FILE_MB: '0.5' }, { maxBlobBytes: 524_288 }],
    [
      '',
      { KESTRIN_TRUST_PROXY: ' Yes ', KESTRIN_DURABLE: '' },
      { trustProxy: true, durable: false },
    ],
    [
      '',
      { KESTRIN_ALLOWED_ORIGINS: ' http://a, ,http://b' },
      { allowedOrigins: ['http://a', 'http://b'] },
    ],
  ]
  for (const [args, env, expected] of cases) {
    const config = loadConfig(args.split(' ').filter(Boolean), env)
    assert.deepEqual({ ...config, ...expected }, config, `${args} ${JSON.stringify(env)}`)
  }
})

test('an invalid value is refused with a message', () => {
  const cases: [args: string, env: Record<string, string>, message: string | RegExp][] = [
    ['--port 65536', {}, 'the port must be a number from 0 to 65535 (got "65536")'],
    ['', { KESTRIN_PORT: '' }, 'the port must be a number from 0 to 65535 (got "")'],
    ['--port -1', {}, / \(see --help\)$/],
    ['--foo', {}, /--foo.* \(see --help\)$/],
    ['data', {}, / \(see --help\)$/],
    ['-h --port 65536', {}, 'help requested'],
    [
      '',
      { KESTRIN_MAX_FILE_MB: '0' },
      'KESTRIN_MAX_FILE_MB must be a positive number of megabytes (got "0")',
    ],
    ['', { KESTRIN_MIN_FREE_MB: '1.5' }, 'KESTRIN_MIN_FREE_MB must be a whole number (got "1.5")'],
    ['', { KESTRIN_MAX_ROOMS: '0' }, 'KESTRIN_MAX_ROOMS must be at least 1 (got "0")'],
    ['', { KESTRIN_TRUST_PROXY: '2' }, 'KESTRIN_TRUST_PROXY must be 1 or 0 (got "2")'],
    [
      '--public-url ftp://a.example',
      {},
      'the public URL must start with http:// or https:// (got "ftp://a.example")',
    ],
    [
      '',
      { KESTRIN_SITE_URL: 'a b' },
      /^KESTRIN_SITE_URL must be a URL like https:\/\/.* \(got "a b"\)$/,
    ],
    [
      '--log-level verbose',
      {},
      'the log level must be one of debug, info, warn, error, silent (got "verbose")',
    ],
  ]
  for (const [args, env, message] of cases) {
    assert.throws(() => loadConfig(args.split(' ').filter(Boolean), env), { message })
  }
})

test('the help names every variable that counts', () => {
  const read = new Set<string>()
  const env = new Proxy({}, { get: (_, name) => (read.add(String(name)), undefined) })
  loadConfig([], env)
  read.delete('PORT')
  assert.deepEqual(
    [...read].filter((name) => !RELAY_HELP.includes(name)),
    [],
  )
})
