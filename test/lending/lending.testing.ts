// Ann has the plug-in "Nova" on a track; Ben lacks it. Both run whole services with lending built in.
import { ok } from 'node:assert/strict'
import type { TestContext } from 'node:test'
import { decodeBody } from '../../app/engine/content/index.ts'
import type { LendMessage, LendViewEvent } from '../../app/engine/content/index.ts'
import { synthTrack } from '../peersound/peer-sound.testing.ts'
import { apps } from '../service/apps.ts'
import type { App, AppOptions } from '../service/apps.ts'

export const LACKING: AppOptions = { render: true, service: { lend: true } }
export const OWNING: AppOptions = { ...LACKING, live: { plugins: ['Nova'] } }

export const sessionOf = (app: App) => app.service.activeSession!

export const mouse = (kind: string, x: number, button = 'left') => ['m', kind, x, 10, button, 0, 0]

/** The lend messages that the person sends from now on. `loses` says which never arrive. */
export function tap(app: App, loses: (head: LendMessage) => boolean = () => false) {
  const { client } = sessionOf(app)
  const sendDirect = client.sendDirect.bind(client)
  const sent: (LendMessage & { bytes: number; body: Uint8Array })[] = []
  client.sendDirect = (to, body) => {
    const { head, payload } = decodeBody(body) ?? {}
    if (!head) return sendDirect(to, body)
    sent.push({ ...(head as LendMessage), bytes: payload!.length, body })
    return loses(head as LendMessage) || sendDirect(to, body)
  }
  return sent
}

/** What one person does with one device of the session, and what their window gets. */
export function borrowing(app: App, deviceId: string) {
  const { clock } = app.computer
  const events: LendViewEvent[] = []
  app.service.on('lend', (event) => events.push(event))
  const borrow = () => app.view.lend?.plugins.find((one) => one.deviceId === deviceId)?.borrow
  const input = (...list: unknown[]) => app.call('lend.input', { deviceId, events: list })
  return {
    events,
    borrow,
    input,
    /** The borrow's state, or why it ended. */
    status: () => (borrow()?.code ? `${borrow()!.code}: ${borrow()!.why}` : borrow()?.state),
    async open() {
      await app.call('lend.open', { deviceId, lenderId: '' })
      await clock.runAsync('6 s')
    },
    async drag(x: number) {
      await input(mouse('down', 5), mouse('move', x), mouse('up', x))
      await clock.runAsync('300 ms')
    },
    /** The stand-in's slider is white, from the left edge up to the knob's value. */
    async slider(): Promise<number> {
      const picture = await app.call('lend.picture', { deviceId })
      ok(picture, 'there is a picture')
      return picture.rgba.subarray(0, picture.W * 4).filter((red, i) => i % 4 === 0 && red === 255)
        .length
    },
  }
}

export async function lendingDuo(
  t: TestContext,
  { on = true, devices = 1, people = { ann: OWNING, ben: LACKING } } = {},
) {
  const made = await apps(t, people, { onDisk: true })
  const { ann, ben, clock } = made
  await ann.call('session.host')
  await ben.call('session.join', { link: ann.link })
  const liveIds: string[] = []
  for (let i = 0; i < devices; i++) liveIds.push((await synthTrack(ann)).device)
  if (on) await ann.call('lend.set', { on })
  await clock.runAsync('20 s')
  const ids = liveIds.map((id) => sessionOf(ann).sync.ids.toDoc(id)!)
  return {
    ...made,
    ids,
    deviceId: ids[0]!,
    liveId: liveIds[0]!,
    bens: borrowing(ben, ids[0]!),
    /** The programs that run a lent plug-in on Ann's computer. */
    lentPrograms: () =>
      ann.computer.render.running.filter(({ args }) => /Kestrin.lend/.test(args[2] ?? '')),
  }
}
