// What people read: FL's notices and the session's activity.
import { deepEqual, equal } from 'node:assert/strict'
import { test } from 'node:test'
import type { FlOp } from '../../app/engine/fl/index.ts'
import { becomes, studioFor } from './studio.ts'

const WORDS = {
  tempo: 'the tempo',
  autopdc: 'autopdc',
  'ch.Ann1.fx': "Kick's mixer track",
  'ch.Ann1.p12': "Kick's knob",
  'ch.Ann1.r4': "Kick's settings",
  'nt.2.Ann1': "Kick's notes in pattern 2",
  'lp.2.Ann1': "Kick's loop in pattern 2",
  'pe.0.Ann1': "Kick's initial values in the song",
  'pe.2.Ann1': "Kick's events in pattern 2",
  'pe.0.g': "the song's initial values",
  'pe.2.g': "the mixer's and the song's events in pattern 2",
  'mx.4.fx2': "mixer track 4's slot 2",
  'mx.4.fx2mix': "mixer track 4's slot 2's mix level",
  'mx.4.fx2p7': "mixer track 4's knob",
  'pat.3.color': "pattern 3's colour",
  'pl.3.name': "playlist track 3's name",
  'pl.2003.name': "arrangement 3's playlist track 3's name",
  'cl.0.t7': "playlist track 7's clips",
  'mk.0.list': "the playlist's markers",
  'pm.2.list': "pattern 2's markers",
}

test("another's edit is put into words, in FL and in the activity", async (t) => {
  const studio = studioFor(t)
  const ann = await studio.enter('Ann', (fl) => fl.addChannel('Kick'))
  const ben = await studio.enter('Ben')
  const shows = (notice: string): Promise<void> => becomes(() => ben.fl.notices.at(-1), notice)
  for (const [key, words] of Object.entries(WORDS)) {
    ann.fl.set(key, 1)
    await shows(`Ann: ${words}`)
    const { kind, text, actor } = ben.session.info().activity[0]!
    deepEqual([kind, text, actor], ['edit', `changed ${words}`, { name: 'Ann', color: '#ff5c5c' }])
  }
  const hat = ann.fl.addChannel('Hat')
  await shows('Ann: a channel added (Hat)')
  await studio.settle()
  ann.fl.deleteChannel(hat)
  await shows('Ann: a channel deleted')
  ann.session.client.submit([{ op: 'delete', id: 'pat3' }])
  await shows('Ann: something deleted')

  const unknown: FlOp = { op: 'set', id: 'session', props: { unknown: 1 } }
  for (const { session } of [ann, ben]) {
    session.client.submit([unknown])
    await studio.settle()
  }
  await shows('Ann is changing that: yours was undone')
})

test("the activity tells a session's life", async (t) => {
  const studio = studioFor(t)
  const [ann, ben] = [await studio.enter('Ann'), await studio.enter('Ben')]
  const [anns, bens] = [ann, ben].map(
    ({ session }) =>
      () =>
        session
          .info()
          .activity.map(({ actor, text }) => (actor ? `${actor.name} ${text}` : text))
          .reverse(),
  )
  const ended: string[] = []
  for (const { session } of [ann, ben]) session.on('ended', (text) => ended.push(text))
  for (const on of [true, false]) ann.session.setSwitch('transport', on)
  await studio.settle()
  ben.session.client.drop()
  await studio.settle()
  ben.fl.openProject('Other')
  await studio.settle()
  const switched = ['on', 'off'].map((to) => `Ann turned loop and playhead for everyone ${to}`)
  deepEqual(
    // A reconnection has a new peer id, so the old one is seen to leave.
    bens!().filter((line) => !/^Ben (left|joined)/.test(line)),
    [
      'You joined the session',
      "The session's project is in your FL Studio",
      ...switched,
      'Connection to the session lost: your changes wait here',
      'Back in the session',
      'FL Studio opened another project: the session is paused there (close FL Studio and open it again to go on)',
    ],
  )
  equal(
    ben.fl.notices.at(-1),
    'Another project opened: the session is paused in it (FL closed and opened again joins the session again)',
  )
  await ben.session.stop()
  await becomes(anns!, [
    'You started the session',
    "Your FL Studio project is the session's",
    'Ben joined',
    ...switched,
    'Ben left',
    'Ben joined',
    'Ben left',
  ])
  await ann.session.stop()
  deepEqual(ended, ['You left the session', 'You ended the session'])
})
