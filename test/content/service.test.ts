import { deepEqual, equal, rejects } from 'node:assert/strict'
import { resolve } from 'node:path'
import { test } from 'node:test'
import { synthTrack } from '../peersound/peer-sound.testing.ts'
import { apps } from '../service/apps.ts'
import { KIT, install, kitPatch } from './checks.testing.ts'

test("the window is asked before a sound reads the person's folder, and shows who has the library", async (t) => {
  const owner = { render: true, live: { plugins: ['Nova'] } }
  const { ann, ben, clock } = await apps(t, { ann: owner, ben: owner }, { onDisk: true })
  const { kit, sound } = kitPatch(ann.computer, ben.computer)
  install(ben.computer, kit, KIT)
  equal(await ben.call('content.check'), 'Plug-ins are checked in a session.')
  await ann.call('session.host')
  await ben.call('session.join', { link: ann.link })
  await ann.do.pickSound({ id: (await synthTrack(ann)).device, sound })
  await clock.runAsync('60 s')

  const questions = () =>
    ben.state.notices.filter(({ action }) => action?.command === 'content.allow')
  const statuses = () => ann.view.libraries?.libraries[0]?.who.map(({ status }) => status)
  deepEqual(
    questions().map(({ title, action }) => [title, action?.params]),
    [
      [
        `Let ${ann.state.profile.name}'s sound read one of your own folders?`,
        { folder: kit, anyway: true },
      ],
    ],
  )
  deepEqual(statuses(), ['same', 'missing'])

  await rejects(
    ben.call('content.allow', { folder: resolve('/'), anyway: true }),
    /read \S+ \(it is a whole drive\)/,
  )
  await rejects(ben.call('content.allow', { folder: kit }), /is one of your own folders/)
  await ben.call('content.allow', { folder: kit, anyway: true })
  await clock.runAsync('30 s')
  deepEqual(
    [questions(), statuses(), ben.stored('app.json').contentFolders],
    [[], ['same', 'same'], [kit]],
  )
  equal(await ben.call('content.allow', { folder: kit }), `${kit} was allowed already.`)
  equal(await ben.call('content.check'), 'Checking the plug-in again for what their sound needs…')
})
