// The relay that a session is hosted on: one that runs already, or else one inside this app.
import { existsSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { join } from 'node:path'
import { DEFAULT_RELAY_PORT, timeoutSignal } from '@vantoro/core'
import type { RunningRelay } from '@vantoro/relay'
import { ApiError } from '../../access/index.ts'
import { givenRelay, thisComputer, withoutTrailingSlashes } from '../../live/index.ts'
import type { Computer, Environment } from '../../live/index.ts'
import { checkRelayProtocol, isLoopbackUrl, reasonOf } from '../reach/index.ts'
import { RelayApi, whyUnreachable } from '../relay/index.ts'

const REDIRECT_MS = 10_000

export interface RelayStart {
  /** What the host's own session link uses. */
  url: string
  /** What invite links carry. */
  inviteUrl: string
  /** Of a relay that this app runs: the address as of now, where this computer has one. */
  readInviteUrl?: () => Promise<string | undefined>
  /** Null when the relay was running already: its owner stops it. */
  embedded: RunningRelay | null
  /** Creating a session there needs it. */
  createToken?: string
}

export interface RelayStartOptions {
  port?: number
  /** The address for invite links, when this computer can't know it. */
  advertise?: string
  verbose?: boolean
}

/**
 * Where the relay answers: a proxy may send whoever comes by http:// on to https://, which neither a new
 * session nor a live connection follows.
 */
async function answeringAddress(url: string, { clock, fetch }: Computer): Promise<string> {
  if (!/^http:/i.test(url)) return url
  const path = '/api/info'
  const asked = withoutTrailingSlashes(url) + path
  const signal = timeoutSignal(clock, REDIRECT_MS)
  const answer = await fetch(asked, { redirect: 'manual', signal }).catch(() => null)
  await answer?.body?.cancel()
  const location = answer?.headers.get('location')
  const told = location ? URL.parse(location, asked) : null
  const isMoved = told?.hostname === URL.parse(asked)?.hostname && told?.pathname.endsWith(path)
  return isMoved ? told!.href.slice(0, -path.length) : url
}

export async function ensureRelay(
  typed: string,
  options: RelayStartOptions = {},
  lan = false,
  computer = thisComputer(),
): Promise<RelayStart> {
  const { env } = computer
  const url = await answeringAddress(typed, computer)
  const { hostname, port = '' } = URL.parse(url) ?? {}
  const token = env.KESTRIN_CREATE_TOKEN || undefined
  let why: unknown
  const running = await new RelayApi(url, { computer }).info().catch((error: unknown) => {
    why = error
    return null
  })
  if (running) {
    checkRelayProtocol(url, running.protocol)
    const reachable = isLoopbackUrl(url)
      ? running.urls?.find((address) => !isLoopbackUrl(address))
      : undefined
    const inviteUrl = advertised(options.advertise, port) ?? reachable ?? url
    return { url, inviteUrl, embedded: null, ...(token && { createToken: token }) }
  }
  if (
    hostname === undefined ||
    !(isLoopbackUrl(url) || ownAddresses(computer).includes(hostname))
  ) {
    if (reasonOf(why) === 'tls')
      throw new Error(
        `The connection to the session server at ${url} isn't trusted (${whyUnreachable(why)}). Whoever runs it can renew its certificate. Check also that this computer's date and time are right.`,
      )
    if (why instanceof ApiError && why.code === 'moved') throw why
    throw new Error(
      withoutTrailingSlashes(url) === givenRelay(env)
        ? "Vantoro's servers don't answer. Check this computer's internet connection, then try again."
        : `The session server at ${url} doesn't answer. Check its address in Settings › Hosting.`,
    )
  }

  // Anyone on the same network reaches this relay; only the host creates sessions on it.
  const createToken = token ?? (lan ? newToken(computer) : undefined)
  const embedded = await start(computer, {
    KESTRIN_PORT: String(options.port ?? (port || DEFAULT_RELAY_PORT)),
    KESTRIN_HOST: lan ? '0.0.0.0' : '127.0.0.1',
    KESTRIN_LOG_LEVEL: options.verbose ? 'info' : 'warn',
    KESTRIN_CREATE_TOKEN: createToken,
    KESTRIN_METRICS_TOKEN: env.KESTRIN_METRICS_TOKEN || newToken(computer),
  })
  const given = advertised(options.advertise, String(embedded.port))
  return {
    url: embedded.url,
    inviteUrl: given ?? embedded.urls[0] ?? embedded.url,
    readInviteUrl: async () =>
      given ?? (await embedded.readUrls()).find((address) => !isLoopbackUrl(address)),
    embedded,
    ...(createToken && { createToken }),
  }
}

/** For a session that guests reach through a passage alone: it listens to this computer only. */
export async function startPrivateRelay(
  options: Pick<RelayStartOptions, 'verbose'> = {},
  computer = thisComputer(),
): Promise<RelayStart & { embedded: RunningRelay; createToken: string }> {
  const createToken = newToken(computer)
  const embedded = await start(computer, {
    KESTRIN_PORT: '0',
    KESTRIN_HOST: '127.0.0.1',
    KESTRIN_LOG_LEVEL: options.verbose ? 'info' : 'warn',
    KESTRIN_CREATE_TOKEN: createToken,
    KESTRIN_METRICS_TOKEN: newToken(computer),
    KESTRIN_TRUST_PROXY: '0',
    // All guests come from this app.
    KESTRIN_MAX_CONNECTIONS_PER_IP: '0',
  })
  return { url: embedded.url, inviteUrl: embedded.url, embedded, createToken }
}

/** The hashes of a session's editor and viewer keys, by which a passage lets guests in. */
export function roomKeyHashes(relay: Pick<RunningRelay, 'rooms'>, room: string): Buffer[] {
  const record = relay.rooms.record(room)
  if (!record) return []
  return [record.editorKeyHash, record.viewerKeyHash].map((hash) => Buffer.from(hash, 'hex'))
}

/** An older version kept the relay's data under another name. */
async function adoptLegacyDir(legacy: string, current: string): Promise<void> {
  if (!existsSync(current) && existsSync(legacy)) await rename(legacy, current).catch(() => {})
}

async function start(computer: Computer, settings: Environment): Promise<RunningRelay> {
  const { env, dataDir: home } = computer
  const dataDir = join(home, 'relay-data')
  await adoptLegacyDir(join(home, 'server-data'), dataDir)
  // Most people never host: the relay's code is loaded for those who do.
  const { loadConfig, startRelay } = await import('@vantoro/relay')
  const config = loadConfig([], {
    ...env,
    KESTRIN_DATA_DIR: dataDir,
    KESTRIN_DURABLE: env.KESTRIN_DURABLE || '1',
    KESTRIN_MIN_FREE_MB: env.KESTRIN_MIN_FREE_MB || '256',
    KESTRIN_ROOM_TTL_DAYS: env.KESTRIN_ROOM_TTL_DAYS || '0',
    ...settings,
  })
  return (computer.startRelay ?? startRelay)(config)
}

const newToken = ({ randomBytes }: Computer): string => randomBytes(16).toString('hex')

// Addresses of a relay on this computer: which are this computer's, and which invite links carry.
export const ownAddresses = ({ networkInterfaces } = thisComputer()): string[] =>
  Object.values(networkInterfaces()).flatMap((list = []) =>
    list.filter(({ family }) => family === 'IPv4').map(({ address }) => address),
  )

/** The relay's address for a value that the person gave: a whole address, or a host alone. */
export function advertised(value: string | undefined, port: string): string | undefined {
  if (!value) return undefined
  if (/^https?:\/\//i.test(value)) return withoutTrailingSlashes(value)
  return `http://${value}${port && `:${port}`}`
}
