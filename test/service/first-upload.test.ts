// A host's first upload is cut short: the room then holds only a part of their Set.
import { deepEqual, equal, ok } from 'node:assert/strict'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { assertSameSets } from '../world/index.ts'
import { apps, saveAs } from './apps.ts'
import type { App } from './apps.ts'

const fill = { tracks: 3, clips: 6, notes: 4500 }
const sizeOf = ({ live }: App): number => [...live.set.tree.all()].length

/** Ann's Set has a rack, which is shared only after the last slice. */
async function betweenSlices(t: TestContext) {
  const made = await apps(t, { ann: { live: { fill } }, ben: {} })
  const { ann, clock } = made
  const track = ann.live.set.tree.order('tracks')[0]!
  await ann.do.load({ track, device: 'Audio Effect Rack', chains: [{ name: 'A', devices: [] }] })
  const setFile = await saveAs(ann, 'Song')
  const hosting = ann.service.call('session.host').catch(() => {})
  const uploaded = () => ann.service.activeSession?.client.doc.size ?? 0
  await clock.until(() => uploaded() > 2)
  ok(uploaded() < fill.notes)
  return { ...made, setFile, hosting, size: sizeOf(ann) }
}

const INTERRUPTIONS: Record<string, (ann: App, setFile: string) => Promise<unknown>> = {
  'the app stops': (ann) => {
    ann.service.activeSession!.sync.stop()
    return ann.restart()
  },
  'Live goes': (ann, setFile) => {
    ann.service.activeSession!.bridge.close()
    return ann.computer.startLive({ setFile })
  },
}

for (const [what, interrupt] of Object.entries(INTERRUPTIONS)) {
  test(`${what} between two slices: hosting again shares the whole Set`, async (t) => {
    const { ann, ben, clock, settle, setFile, hosting, size } = await betweenSlices(t)
    await clock.finish(interrupt(ann, setFile))
    await clock.finish(hosting)
    await settle()
    await ann.call('session.host')
    await ben.call('session.join', { link: ann.link })
    await settle()
    equal(sizeOf(ann), size)
    assertSameSets(ann, ben)

    const { id } = ann.view
    await ann.call('session.leave')
    await ann.call('session.host')
    deepEqual([ann.view.id, ann.state.recent.length], [id, 1])
  })
}

test('a host who leaves before the rack is shared, and opens the saved file again, shares it then', async (t) => {
  const { ann, ben, clock, settle, setFile, size } = await betweenSlices(t)
  const { bridge } = ann.service.activeSession!
  // Live's export of the rack takes its time.
  const request = bridge.request.bind(bridge)
  bridge.request = (message, ...rest) =>
    JSON.stringify(message).includes('export') ? new Promise(() => {}) : request(message, ...rest)
  await ann.until(({ session, pending }) => session && !pending)
  await ann.call('session.leave')
  await clock.finish(ann.computer.startLive({ setFile }))
  await settle()
  await ann.call('session.host')
  await ben.call('session.join', { link: ann.link })
  await settle()
  equal(sizeOf(ann), size)
  assertSameSets(ann, ben)
  const rack = [...ben.live.set.tree.all()].find(({ props }) => props.name === 'Audio Effect Rack')
  equal(ben.live.set.get(rack!.id).inside?.chains?.[0]?.name, 'A')
})
