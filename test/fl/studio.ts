// Several people in one FL session, each with a virtual FL, over real loopback sockets.
import { deepEqual } from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { systemClock } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import { FlSession, listenForFl } from '../../app/engine/fl/index.ts'
import type { FlConnection } from '../../app/engine/fl/index.ts'
import { thisComputer } from '../../app/engine/live/index.ts'
import { VirtualFl } from '../../stand-ins/fl/index.ts'

/** Waits for the assertions to hold, and fails with their last failure. */
export async function eventually(check: () => void | Promise<void>): Promise<void> {
  for (const limit = Date.now() + 60_000; Date.now() < limit; await sleep(2)) {
    try {
      return await check()
    } catch {
      // Not yet.
    }
  }
  await check()
}

export const becomes = (read: () => unknown, expected: unknown): Promise<void> =>
  eventually(() => deepEqual(read(), expected))

export interface Member {
  fl: VirtualFl
  session: FlSession
  log: string[]
  /** While set, every download waits for it. */
  downloadsWaitFor?: Promise<void> | undefined
  /** While set, uploads and downloads fail. */
  transfersFail?: boolean
  /** Opens FL, and waits until it has the session's project. */
  open(): Promise<void>
  /** Everything that FL sent so far has been read. */
  flushed(): Promise<unknown>
}

export function studioFor(t: TestContext): Studio {
  const studio = new Studio()
  t.after(() => studio.close())
  return studio
}

export class Studio {
  readonly folder = mkdtempSync(join(tmpdir(), 'vantoro-'))
  readonly members: Member[] = []
  /** Holds end only when a test moves this on. */
  time = 1e12
  private readonly closers: (() => Promise<void>)[] = []
  private readonly clock: Clock = {
    ...systemClock,
    now: () => this.time,
    // Reconnections and notices come 50 times sooner; the limit for joining stays.
    after: (ms, run) => systemClock.after(ms < 10_000 ? ms / 50 : ms, run),
  }

  /** The first to enter hosts. */
  async enter(name: string, prepare?: (fl: VirtualFl) => void, clockAheadMs = 0): Promise<Member> {
    const log: string[] = []
    const options = {
      computer: thisComputer({
        clock: { ...this.clock, now: () => this.time + clockAheadMs },
        fetch: async (url, request) => {
          if (member.transfersFail) throw new Error('fetch failed')
          if (request?.method !== 'PUT') await member.downloadsWaitFor
          return fetch(url, request)
        },
      }),
      log: (line: string) => void log.push(line),
      name,
      samplesDir: join(this.folder, name),
    }
    const host = this.members[0]?.session
    const session = await (host
      ? FlSession.join(`${host.address}/${host.room}`, options)
      : FlSession.host({
          ...options,
          port: 0,
          listen: '127.0.0.1',
          filesDir: join(this.folder, 'files'),
        }))
    let attached = Promise.withResolvers<void>()
    let connection: FlConnection | undefined
    const listener = await listenForFl(
      (link) => attached.resolve(session.attach((connection = link))),
      { port: 0 },
    )
    this.closers.push(
      () => session.stop(),
      () => listener.close(),
    )
    const fl = new VirtualFl(name)
    const open = (): Promise<void> => {
      attached = Promise.withResolvers()
      fl.open(listener.port)
      return attached.promise
    }
    const member: Member = { fl, session, log, open, flushed: async () => connection?.ping() }
    this.members.push(member)
    prepare?.(fl)
    await open()
    return member
  }

  /** Until every edit is confirmed, and every FL has been written. */
  async settle(): Promise<void> {
    const activity = (): string =>
      this.members.map(({ fl, session }) => `${fl.writes} ${session.client.seq}`).join()
    for (let before = '', rounds = 0; before !== activity(); rounds++) {
      if (rounds > 50) throw new Error('the session does not fall quiet')
      before = activity()
      for (const member of this.members) await member.flushed()
      const clients = this.members.map(({ session }) => session.client)
      await becomes(
        () =>
          clients.every((client) => client.online && client.idle && client.seq === clients[0]?.seq),
        true,
      )
      for (const { session } of this.members) await session.bridge?.settled()
    }
  }

  async close(): Promise<void> {
    for (const close of this.closers.reverse()) await close()
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 3 })
  }
}
