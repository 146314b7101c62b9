// The window's calls about what the account's sessions keep on the hosted relay.
import { ROOM_ID_RE } from '@vantoro/core'
import { OnlineStorageClient, RelayApi } from '../../storage/index.ts'
import { ServiceError } from '../base/index.ts'
import type { CallTable, ServiceContext } from '../base/index.ts'
import type { RecentSessions } from '../home/recent-sessions.ts'
import { projectName } from '../records/records.ts'
import type { HostingPlace } from '../starting/hosting-place.ts'
import { refusing } from './storage-flow.ts'

export interface OnlineStorageCallDeps {
  place: Pick<HostingPlace, 'onlineRelay'>
  recent: Pick<RecentSessions, 'forget'>
}

export function onlineStorageCalls(
  ctx: ServiceContext,
  { place, recent }: OnlineStorageCallDeps,
): CallTable {
  const { hooks, records, computer } = ctx
  const online = new OnlineStorageClient({
    relayUrl: () => place.onlineRelay(),
    signedIn: () => hooks.storagePass.signedIn() === true,
    pass: (fresh) => hooks.storagePass.pass(fresh),
    nameHere: async (room) => {
      const record = await records.hosted.find(room)
      return record ? projectName(record) : null
    },
    running: () => ctx.current?.link.room ?? null,
    forget: (room) => recent.forget(room),
    api: (url) => new RelayApi(url, { computer }),
  })
  return {
    'storage.online': () => refusing(online.view()),
    'storage.onlineRemove': ({ id }) => {
      if (typeof id !== 'string' || !ROOM_ID_RE.test(id))
        throw new ServiceError("That isn't a session.")
      return refusing(online.remove(id))
    },
  }
}
