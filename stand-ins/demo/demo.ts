// Two musicians on one computer: a relay and the online services on loopback, their apps and their
// Lives, and one page that shows them side by side.
import { join } from 'node:path'
import { noopLogger } from '@vantoro/core'
import { listenOnTcp, loadConfig, startRelay } from '@vantoro/relay'
import type { Listen } from '@vantoro/relay'
import type { WebSocket } from 'ws'
import { buildPages } from '../../scripts/build-pages.ts'
import { Cloud, HostedRelay } from '../cloud/index.ts'
import { LoopbackSite, fileResponse } from '../desktop/index.ts'
import { edit, viewOf } from './live-view.ts'
import type { LiveEdit, LiveView } from './live-view.ts'
import { startMusician } from './musician.ts'
import type { Musician } from './musician.ts'

const LOOK_EVERY_MS = 40

const PAGE_FILES = new Map([
  ['/', 'index.html'],
  ['/main.js', 'main.js'],
  ['/demo.css', 'demo.css'],
])

export interface MusicianView {
  name: string
  color: string
  windowUrl: string
  tray: string
  /** The last e-mail to the address that is signing in. */
  mail: string | undefined
  /** How many are in their session; 0 outside of one. */
  people: number
  /** Another person's edit has reached this app. */
  heardOthers: boolean
  live: LiveView
}

export type DemoEdit = LiveEdit & { musician: number }

export interface Demo {
  readonly url: string
  readonly cloud: Cloud
  readonly ann: Musician
  readonly ben: Musician
  stop(): Promise<void>
}

export interface DemoOptions {
  /** Ann has a plug-in that Ben can borrow. */
  lending?: boolean
  /** Where Ann hosts, in place of the demo's own relay, and what lets her make sessions there. */
  relayUrl?: string | undefined
  createToken?: string | undefined
}

/** Everything that it writes lies in `folder`. */
export async function startDemo(
  folder: string,
  { lending = false, relayUrl, createToken }: DemoOptions = {},
): Promise<Demo> {
  const relayArguments = ['--host', '127.0.0.1', '--port', '0', '--data', join(folder, 'relay')]
  const cloud = new Cloud()
  const hosted: HostedRelay = new HostedRelay(() => relay)
  cloud.accounts.issuePass = (account) => hosted.accounts.issuePass(account)
  const listen: Listen = (server, at) => {
    hosted.attach(server)
    return listenOnTcp(server, at)
  }
  const [built, relay, cloudUrl] = await Promise.all([
    buildPages(join(folder, 'built')),
    startRelay(loadConfig(relayArguments, {}), { logger: noopLogger, listen }),
    cloud.listen(),
  ])
  const start = (name: string, color: string, hasSong: boolean): Promise<Musician> => {
    const homeDir = join(folder, name.toLowerCase())
    return startMusician({
      name,
      color,
      hasSong,
      lending,
      homeDir,
      relayUrl: relayUrl ?? relay.url,
      createToken,
      cloudUrl,
      built,
    })
  }
  const musicians = await Promise.all([
    start('Ann', '#ffa94d', true),
    start('Ben', '#4dabf7', false),
  ])
  const site = new LoopbackSite({
    async request(path) {
      const file = PAGE_FILES.get(path)
      return file
        ? fileResponse(join(built.demo, file))
        : new Response('Not found', { status: 404 })
    },
    socket: (socket, fromOwnPage) =>
      fromOwnPage ? serve(socket, musicians, cloud) : socket.terminate(),
  })
  await site.listen()
  return {
    url: site.url,
    cloud,
    ann: musicians[0],
    ben: musicians[1],
    async stop() {
      site.close()
      await Promise.all(musicians.map((musician) => musician.stop()))
      hosted.passages.cut()
      await Promise.all([relay.close(), cloud.close()])
    },
  }
}

function musicianView({ name, color, desktop, shell, live }: Musician, cloud: Cloud): MusicianView {
  const { session, account } = shell.engine.state ?? {}
  return {
    name,
    color,
    windowUrl: desktop.url,
    tray: desktop.system.tray?.labels[0] ?? '',
    mail: cloud.accounts.mails.findLast(({ to }) => to === account?.emailCode?.email)?.text,
    people: session && !session.joining ? session.peers.length : 0,
    heardOthers:
      session?.activity.some(({ kind, actor }) => kind === 'edit' && !actor?.me) ?? false,
    live: viewOf(live),
  }
}

function serve(socket: WebSocket, musicians: Musician[], cloud: Cloud): void {
  let sent = ''
  const look = (): void => {
    const views = JSON.stringify(musicians.map((musician) => musicianView(musician, cloud)))
    if (views !== sent) socket.send((sent = views))
  }
  const timer = setInterval(look, LOOK_EVERY_MS)
  socket.on('close', () => clearInterval(timer))
  socket.on('message', async (data: Buffer) => {
    try {
      const wish = JSON.parse(data.toString()) as DemoEdit
      await edit(musicians[wish.musician]!.live, wish)
    } catch {
      // Live refused, or the track has gone meanwhile: the page is told again how things are.
      sent = ''
    }
  })
  look()
}
