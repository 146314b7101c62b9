// What a passage costs: a file and an edit through it, beside the same straight to the host's relay.
import { RelayApi } from '../app/engine/storage/index.ts'
import { hashOf } from '../test/files/transfer.ts'
import { download, startProcesses, upload } from '../test/private/processes.ts'
import { set } from '../test/world/index.ts'
import { amount, inMemoryFolder, median, report, timedAsync } from './tools/index.ts'

const SIZE = 200_000_000
const EDITS = 100

type Session = Awaited<ReturnType<typeof startProcesses>>

/** The median from a guest's edit to the host's change event. */
async function editMs(api: RelayApi, { relayUrl, room, key }: Session): Promise<number> {
  // No flush delay, since it would be counted into every edit's time.
  const join = (through: RelayApi, name: string) =>
    through.syncClient({ room, key, identity: { name, kind: 'live' }, flushDelayMs: 0 })
  // Only the guest goes through the address under test. The host is connected straight to the
  // relay in both measurements, so the difference between them is the guest's way.
  const [guest, host] = [join(api, 'guest'), join(new RelayApi(relayUrl), 'host')]
  for (const client of [guest, host]) client.connect()
  await Promise.all([guest.whenSynced(), host.whenSynced()])
  const times: number[] = []
  for (let i = 0; i < EDITS; i++) {
    // The listener is in place before the edit is submitted, so that a quick change can't be
    // missed.
    const heard = new Promise((resolve) => host.once('change', resolve))
    // The comma submits first and then hands over the promise, so the timing ends when the host
    // hears of it. The tempo is another one each time, from 60 to 159, so that every edit changes
    // something.
    times.push(await timedAsync(() => (guest.submit([set('song', { tempo: 60 + i })]), heard)))
  }
  for (const client of [guest, host]) client.close()
  return median(times)
}

async function measure(address: string, session: Session, size: number) {
  const [api, name] = [new RelayApi(address), hashOf(size)]
  // The three run one after the other in this order: the download needs the uploaded file, and the
  // edits shouldn't compete with a transfer. Bytes / 1000 / ms gives MB/s: 200,000,000 bytes in
  // 2000 ms are 100.
  return {
    upload: size / 1000 / (await timedAsync(() => upload(api, session, name, size))),
    download: size / 1000 / (await timedAsync(() => download(api, session, name))),
    edit: await editMs(api, session),
  }
}

await inMemoryFolder(async (folder) => {
  const session = await startProcesses(folder)
  try {
    const plain = await measure(session.relayUrl, session, SIZE)
    // Another size gives the file another name than that of the first measurement, whose file is
    // already on the same relay.
    const sealed = await measure(session.address, session, SIZE + 1024)
    for (const way of ['upload', 'download'] as const) {
      report(way, (100 * sealed[way]) / plain[way], '% of the plain transport', {
        atLeast: 40,
        beside: `${amount(sealed[way], 'MB/s')}; plain: ${amount(plain[way], 'MB/s')}`,
      })
    }
    report('an edit', sealed.edit, 'ms', {
      atMost: plain.edit + 2,
      beside: `plain: ${amount(plain.edit)}`,
    })
  } finally {
    // Stops the processes even when a measurement throws, and before the folder they were given is
    // left.
    await session.stop()
  }
})
