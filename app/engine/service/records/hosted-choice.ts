// Hosting a Set takes up its previous room where the relay still has it, and else makes a new one.
import { liveMajorOf } from '@vantoro/core'
import type { Identity } from '@vantoro/core'
import {
  EditionRefusedError,
  LiveVersionRefusedError,
  editionKind,
  requireLiveVersion,
  sessionKindOf,
  sessionMajorOf,
} from '../../setup/index.ts'
import type { ReferenceLive } from '../../setup/index.ts'
import type { LiveSet } from '../../live/index.ts'
import { ApiError } from '../../storage/index.ts'
import type { RelayApi } from '../../storage/index.ts'
import { misfit } from './match-set.ts'
import type { HostedRecord } from './records.ts'

export interface HostedChoice {
  session: HostedRecord
  resumed: boolean
  /** For the person, when a new room was made although the Set had a session. */
  note?: string
}

export interface ChoiceOptions {
  /** The Set's session so far. */
  previous: HostedRecord | undefined
  title: string
  createToken: string | undefined
  live: ReferenceLive
  identity: Identity
  /** No new room is made in place of the previous one. */
  reopenOnly: boolean
}

class HostedGoneError extends Error {
  override readonly name = 'HostedGoneError'

  constructor(session?: string) {
    super(
      `${session ? `“${session}”` : 'This session'} isn't on its session server any more, so there's ` +
        'nothing to bring into the new Set. Start a new session from it instead.',
    )
  }
}

export async function chooseHostedSession(
  api: RelayApi,
  set: LiveSet,
  options: ChoiceOptions,
): Promise<HostedChoice> {
  const { previous, title, createToken, live, reopenOnly, identity } = options
  requireLiveVersion(live.version)
  const here = {
    server: api.baseUrl,
    usedAt: api.computer.clock.now(),
    ...(set.path && { set: set.path }),
  }

  const found = previous && (await findSession(api, previous, identity))
  if (found) {
    const { record, room: existing } = found
    const [kind, liveMajor] = [sessionKindOf(existing.kind), sessionMajorOf(existing.liveMajor)]
    const refusal = misfit({ kind, major: liveMajor }, live)
    if (!refusal) return { session: { ...record, kind, liveMajor, ...here }, resumed: true }
    const Refused = refusal.code === 'live_version' ? LiveVersionRefusedError : EditionRefusedError
    throw new Refused(refusal.message)
  }
  if (reopenOnly) throw new HostedGoneError(previous?.name)

  const [kind, major] = [
    editionKind(live.edition) ?? undefined,
    liveMajorOf(live.version) ?? undefined,
  ]
  const { room, editorKey, viewerKey, ownerKey } = await api.createRoom(
    title,
    createToken,
    kind,
    major,
  )
  const session: HostedRecord = {
    ...here,
    room: room.id,
    name: room.name,
    editorKey,
    viewerKey,
    ...(ownerKey && { ownerKey }),
    kind: sessionKindOf(room.kind ?? kind),
    liveMajor: sessionMajorOf(room.liveMajor ?? major),
    createdAt: here.usedAt,
  }
  const note =
    previous &&
    `This Set's previous session (“${previous.name}”) wasn't found where sessions run now. Its invite link no longer works: send the new one to whoever joins.`
  return { session, resumed: false, ...(note && { note }) }
}

async function findSession(api: RelayApi, record: HostedRecord, identity: Identity) {
  const room = await roomIfThere(api, record)
  if (room) return { record, room }
  const keys = await newKeys(api, record, identity)
  if (!keys) return undefined
  const renewed = { ...record, editorKey: keys.editor, viewerKey: keys.viewer }
  const found = await roomIfThere(api, renewed)
  return found && { record: renewed, room: found }
}

async function roomIfThere(api: RelayApi, { room, editorKey }: HostedRecord) {
  try {
    return (await api.roomInfo(room, editorKey)).room
  } catch (error) {
    if (error instanceof ApiError && (error.status === 404 || error.status === 401))
      return undefined
    throw error
  }
}

/** The app may have closed before the keys arrived that it had asked for: only the owner key fits then. */
async function newKeys(
  api: RelayApi,
  { room, editorKey: key, ownerKey: owner }: HostedRecord,
  identity: Identity,
) {
  if (!owner) return undefined
  const client = api.syncClient({ room, key, owner, identity, reconnect: { enabled: false } })
  try {
    client.connect()
    await client.whenSynced()
    return (await client.request({ t: 'rekey' })).keys
  } catch {
    return undefined
  } finally {
    client.close()
  }
}
