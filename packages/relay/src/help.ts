import { DEFAULT_SITE_URL } from './config.ts'

const OPTIONS: [name: string, description: string][] = [
  ['--host <addr>', 'Interface to listen on (env KESTRIN_HOST, default 0.0.0.0)'],
  ['-p, --port <n>', 'Port (env KESTRIN_PORT, default 8787)'],
  ['--data <dir>', 'Data directory (env KESTRIN_DATA_DIR, default ./data)'],
  ['--public-url <url>', 'Base URL for share links (env KESTRIN_PUBLIC_URL)'],
  ['--log-level <lvl>', 'debug | info | warn | error (env KESTRIN_LOG_LEVEL)'],
]

const VARIABLES: [name: string, description: string][] = [
  ['KESTRIN_CREATE_TOKEN', 'Require this bearer token to create sessions'],
  ['KESTRIN_METRICS_TOKEN', 'Protect /metrics with a bearer token'],
  ['KESTRIN_MAX_FILE_MB', 'Max size of an uploaded sample, video or set (default 10240: 10 GB)'],
  [
    'KESTRIN_MIN_FREE_MB',
    'Disk space kept free: uploads that would leave less are refused (default 1024, 0 = none)',
  ],
  [
    'KESTRIN_ROOM_TTL_DAYS',
    'Delete sessions nobody used for this many days, with their files (default 0 = never)',
  ],
  ['KESTRIN_ALLOWED_ORIGINS', 'Comma-separated browser origins allowed to connect'],
  ['KESTRIN_MAX_CONNECTIONS_PER_IP', 'Connections one address may hold (default 64, 0 = no limit)'],
  ['KESTRIN_TRUST_PROXY', '1 behind a reverse proxy: client addresses come from X-Forwarded-For'],
  ['KESTRIN_MAX_ROOMS', 'Sessions stored at most (default 10000)'],
  [
    'KESTRIN_DURABLE',
    '1: every batch on disk before anyone sees it, even through a power cut (slower)',
  ],
  ['KESTRIN_SITE_URL', `Vantoro's website, for its download page (default ${DEFAULT_SITE_URL})`],
  ['KESTRIN_LOG_FORMAT', 'pretty | json'],
]

const column = Math.max(...[...OPTIONS, ...VARIABLES].map(([name]) => name.length)) + 2
const line = ([name, description]: [string, string]): string =>
  `  ${name.padEnd(column)}${description}`

/** What `kestrin-relay --help` prints. */
export const RELAY_HELP = [
  'Usage: kestrin-relay [options]',
  '',
  ...OPTIONS.map(line),
  '',
  'Other environment variables:',
  ...VARIABLES.map(line),
  '',
].join('\n')
