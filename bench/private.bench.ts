// What a passage costs: a file and an edit through it, beside the same straight to the host's relay.
import { rmSync } from 'node:fs'
import { RelayApi } from '../app/engine/storage/index.ts'
import { hashOf } from '../test/files/transfer.ts'
import { download, startProcesses, upload } from '../test/private/processes.ts'
import { set } from '../test/world/index.ts'
import { memoryFolder } from './memory-folder.ts'

const SIZE = 200_000_000
const EDITS = 100

type Session = Awaited<ReturnType<typeof startProcesses>>

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** The median from a guest's edit to the host's change event. */
async function editMs(api: RelayApi, { relayUrl, room, key }: Session): Promise<number> {
  const join = (through: RelayApi, name: string) =>
    through.syncClient({ room, key, identity: { name, kind: 'live' }, flushDelayMs: 0 })
  const [guest, host] = [join(api, 'guest'), join(new RelayApi(relayUrl), 'host')]
  for (const client of [guest, host]) client.connect()
  await Promise.all([guest.whenSynced(), host.whenSynced()])
  const times: number[] = []
  for (let i = 0; i < EDITS; i++) {
    const heard = new Promise((resolve) => host.once('change', resolve))
    times.push(await timed(() => (guest.submit([set('song', { tempo: 60 + i })]), heard)))
  }
  for (const client of [guest, host]) client.close()
  return times.toSorted((a, b) => a - b)[EDITS / 2]!
}

async function measure(address: string, session: Session, size: number) {
  const [api, name] = [new RelayApi(address), hashOf(size)]
  return {
    upload: size / 1000 / (await timed(() => upload(api, session, name, size))),
    download: size / 1000 / (await timed(() => download(api, session, name))),
    edit: await editMs(api, session),
  }
}

export default async function privateSessions(): Promise<void> {
  const folder = memoryFolder()
  const session = await startProcesses(folder)
  try {
    const plain = await measure(session.relayUrl, session, SIZE)
    const sealed = await measure(session.address, session, SIZE + 1024)
    for (const way of ['upload', 'download'] as const) {
      const share = ((100 * sealed[way]) / plain[way]).toFixed(0)
      console.log(
        `  ${way}: ${sealed[way].toFixed(0)} MB/s  (plain: ${plain[way].toFixed(0)} MB/s; ${share} %)`,
      )
    }
    console.log(`  an edit: ${sealed.edit.toFixed(2)} ms  (plain: ${plain.edit.toFixed(2)} ms)`)
  } finally {
    await session.stop()
    rmSync(folder, { recursive: true, force: true })
  }
}
