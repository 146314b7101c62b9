// Where a session is hosted: on the built-in relay, on a relay at an address, or privately through a
// passage across the public relay, if that one offers it.
import { DAY_MS, DEFAULT_RELAY_PORT } from '@vantoro/core'
import { parsePassageAddress } from '../../access/index.ts'
import { givenRelay, withoutTrailingSlashes } from '../../live/index.ts'
import type { Hosting } from '../../live/index.ts'
import { RelayApi, ensureRelay, isLocalUrl, startPrivateRelay } from '../../storage/index.ts'
import type { RelayStart } from '../../storage/index.ts'
import { ServiceError } from '../base/index.ts'
import type { Flow, PrivateHosting, PrivateHostingHook, ServiceContext } from '../base/index.ts'
import type { HostedRecord } from '../records/records.ts'
import type { NewNotice } from '../types/index.ts'

const OFFER_TIMEOUT_MS = 8000
const PRIVATE_STEP = 'Starting the session on this computer…'
const NOT_OFFERED =
  "Vantoro's servers can't connect sessions hosted from this computer yet. Host online, or try again after an update."

type StandardHosting = Exclude<Hosting, { mode: 'private' }>
export type Place =
  | StandardHosting
  | { mode: 'private'; hosting: PrivateHosting; hook: PrivateHostingHook }

export class HostingPlace implements Flow {
  readonly onStart = { storage: () => void this.refreshPrivateOffer(true) }

  private readonly ctx: ServiceContext
  private refreshes = 0

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
    ctx.events.on(
      'settingsChanged',
      ({ hosting }) => hosting && void this.refreshPrivateOffer(false),
    )
  }

  /** A session stays private, or not, as it began; `wanted` decides for a new one. */
  placeFor(previous: HostedRecord | undefined, wanted: boolean | undefined): Place {
    if (!(previous ? previous.private : this.wantsPrivate(wanted)))
      return this.standardHostingFor(previous)
    const hosting = previous?.private && privateHostingOf(previous, previous.private)
    const relay = hosting?.relay ?? this.publicRelay()
    if (!relay) {
      throw new ServiceError(
        "Hosting from this computer needs Vantoro's servers to connect people, and this copy of Vantoro has none.",
      )
    }
    const hook = this.ctx.hooks.privateHosting
    if (!hosting && this.ctx.state.settings.privateSessions === false)
      throw new ServiceError(NOT_OFFERED)
    return { mode: 'private', hosting: hosting ?? hook.create(relay), hook }
  }

  /** The pending step before the Set's previous session is known. */
  firstStep(wanted: boolean | undefined): string {
    return this.wantsPrivate(wanted)
      ? PRIVATE_STEP
      : this.stepFor(this.standardHostingFor(undefined))
  }

  stepFor(place: Place): string {
    if (place.mode === 'private') return PRIVATE_STEP
    if (place.mode === 'local') return 'Starting the session server on this computer…'
    return withoutTrailingSlashes(place.url) === this.givenRelay()
      ? "Connecting to Vantoro's servers…"
      : 'Connecting to the session server…'
  }

  /** For a host who wants it private, or not, other than it began. */
  staysNotice(place: Place, wanted: boolean | undefined): NewNotice | undefined {
    const isPrivate = place.mode === 'private'
    if (this.wantsPrivate(wanted) === isPrivate) return undefined
    const server = place.mode === 'server' && `on the session server at ${place.url}`
    const where = server || `from this computer${isPrivate ? ', privately' : ''}`
    return {
      level: 'info',
      title: 'The session stays where it began',
      body: `It runs ${where}. To move the song, choose another place in Settings › Hosting, leave the session, and start a new one from the Set.`,
    }
  }

  startRelay(place: Place): Promise<RelayStart> {
    const {
      computer,
      options: { hostOnLan = true },
    } = this.ctx
    if (place.mode === 'private') return startPrivateRelay({}, computer)
    return place.mode === 'local'
      ? ensureRelay(`http://127.0.0.1:${place.port}`, { port: place.port }, hostOnLan, computer)
      : ensureRelay(place.url, {}, hostOnLan, computer)
  }

  /** The relay of the account's online storage. */
  onlineRelay(): string | null {
    const { hosting } = this.ctx.state.settings
    return hosting.mode === 'server' ? hosting.url : this.givenRelay()
  }

  private wantsPrivate(wanted: boolean | undefined): boolean {
    return wanted ?? this.ctx.state.settings.hosting.mode === 'private'
  }

  private standardHostingFor(previous: HostedRecord | undefined): StandardHosting {
    const { hosting } = this.ctx.state.settings
    if (hosting.mode !== 'private') return hosting
    if (previous && isLocalUrl(previous.server)) {
      return { mode: 'local', port: Number(URL.parse(previous.server)?.port) || DEFAULT_RELAY_PORT }
    }
    const url = this.givenRelay() ?? previous?.server
    return url ? { mode: 'server', url } : { mode: 'local', port: DEFAULT_RELAY_PORT }
  }

  private givenRelay(): string | null {
    return givenRelay(this.ctx.computer.env)
  }

  private publicRelay(): string | null {
    const { hosting } = this.ctx.state.settings
    return this.givenRelay() ?? (hosting.mode === 'local' ? null : hosting.url)
  }

  /** A `daily` refresh trusts an answer of the last 24 hours. */
  private async refreshPrivateOffer(daily: boolean): Promise<void> {
    const { computer, config, state, store } = this.ctx
    const show = (offered: boolean | null): void => {
      state.settings.privateSessions = offered
      store.changed()
    }
    const refresh = ++this.refreshes
    const url = this.publicRelay()
    if (!url) return show(false)
    const known = config.current.privateOffer?.url === url ? config.current.privateOffer : undefined
    // What was known of another relay, or of none, says nothing about this one.
    show(known?.private ?? null)
    const age = known ? computer.clock.now() - known.at : Infinity
    if (daily && age >= 0 && age < DAY_MS) return
    const info = await askInfo(url, computer)
    if (!info || refresh !== this.refreshes || this.ctx.stopping) return
    const offered = info.private !== undefined
    show(offered)
    await config
      .save({ privateOffer: { url, private: offered, at: computer.clock.now() } })
      .catch(() => {})
  }
}

async function askInfo(url: string, computer: ServiceContext['computer']) {
  try {
    return await new RelayApi(url, { computer }).info(OFFER_TIMEOUT_MS)
  } catch {
    return null
  }
}

function privateHostingOf(
  { server }: HostedRecord,
  { key }: Pick<PrivateHosting, 'key'>,
): PrivateHosting {
  const passage = parsePassageAddress(server)
  if (passage?.id !== key.x) {
    throw new ServiceError(
      "This session's record on this computer is damaged. Start a new session from the Set.",
    )
  }
  return { relay: passage.relay, key, address: server }
}
