// Values that name channels, and FLs that cannot do what the session asks of them.
import { deepEqual, equal, ok } from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Json } from '@vantoro/core'
import { becomes, eventually, studioFor } from './studio.ts'
import type { Member, Studio } from './studio.ts'

function file(studio: Studio, contents: string, extension = '.wav'): Json {
  const path = join(studio.folder, `${contents}${extension}`)
  writeFileSync(path, contents)
  return [path, path]
}

const channelId = ({ session }: Member): string =>
  session.client.doc.children('session', 'channel')[0]!.id

const loaded = ({ fl }: Member, key: string): string =>
  readFileSync((fl.get(key) as string[])[0]!, 'utf8')

test("links, targets, ties and layers name each FL's own tokens, also after a channel is made anew", async (t) => {
  const studio = studioFor(t)
  const references = ([envelope, layer, lead]: string[]): Record<string, Json> => ({
    [`ch.${envelope}.target`]: [['c', lead!, 3]],
    [`ch.${layer}.children`]: [lead!],
    links: [
      [
        ['c', lead!, 1],
        ['m', 2],
      ],
    ],
    'pl.1.tie': ['ch', lead!],
    'cl.0.t1': [[0, lead!, 96]],
    [`lp.1.${lead}`]: 16,
    [`pe.0.${lead}`]: [[0, 1]],
  })
  const ann = await studio.enter('Ann', (fl) => {
    fl.addChannel('Envelope', '', 5)
    fl.addChannel('Layer', '', 3)
    fl.addChannel('Lead', 'Nova', 2)
    for (const [key, value] of Object.entries(references(fl.project.rack))) fl.set(key, value)
  })
  const ben = await studio.enter('Ben')
  for (const plugin of ['Nova', 'Pulse']) {
    ann.fl.set('ch.Ann3.plugin', plugin)
    await studio.settle()
    deepEqual(ben.fl.channels('plugin'), ['', '', plugin])
    for (const { fl } of [ann, ben])
      for (const [key, value] of Object.entries(references(fl.project.rack)))
        deepEqual([key, fl.get(key)], [key, value])
  }
})

test('a channel leaves a group that is gone, and a group that FL refuses is not tried for ever', async (t) => {
  const studio = studioFor(t)
  const ann = await studio.enter('Ann', (fl) => {
    fl.set('groups', ['Unsorted', 'Drums', 'Keys'])
    for (const name of ['Kick', 'Hat']) fl.set(`ch.${fl.addChannel(name)}.group`, 'Drums')
  })
  const ben = await studio.enter('Ben')
  ann.fl.set('groups', ['Unsorted', 'Keys'])
  await becomes(() => ben.fl.channels('group'), ['Unsorted', 'Unsorted'])
  // Ann's FL is regrouped as well, which an edit must not cross.
  await studio.settle()

  for (const token of ben.fl.project.rack) ben.fl.lockedKeys.add(`ch.${token}.group`)
  for (const token of ann.fl.project.rack) {
    ann.fl.set(`ch.${token}.group`, 'Keys')
    await eventually(() =>
      ok(ben.log.includes(`writing ch.${token.replace('Ann', 'Ben')}.group: locked`)),
    )
  }
  ok(ben.log.filter((line) => line.startsWith('writing')).length <= 2)
  await studio.settle()
})

test('a plug-in that is replaced while another FL still loads the one before follows there', async (t) => {
  const studio = studioFor(t)
  const ann = await studio.enter('Ann', (fl) => fl.addChannel('Lead', 'Nova', 2))
  const ben = await studio.enter('Ben')
  const loading = Promise.withResolvers<void>()
  ben.fl.makingWaitsFor = loading.promise
  for (const plugin of ['Pulse', 'Sampler']) {
    ann.fl.set('ch.Ann1.plugin', plugin)
    await becomes(() => ben.session.client.doc.prop(channelId(ben), 'plugin'), plugin)
  }
  loading.resolve()
  await becomes(() => ben.fl.channels('plugin'), ['Sampler'])
})

test("a missing plug-in is asked for once, and a substitute's knobs stay in its FL", async (t) => {
  const studio = studioFor(t)
  const ann = await studio.enter('Ann', (fl) => {
    fl.addChannel('Pad', 'Rare', 2)
    fl.set(`ch.${fl.addChannel('Lead', 'Nova', 2)}.p1`, 0.7)
  })
  const ben = await studio.enter('Ben', (fl) => {
    fl.missingPlugins.add('Rare')
    fl.substitutes.set('Nova', 'Plain')
  })
  deepEqual(ben.fl.channels('p1'), [0.5])
  ben.fl.set('ch.Ben1.p1', 0.9)
  ann.fl.addChannel('Kick')
  await studio.settle()
  deepEqual(ben.fl.channels(), ['Lead', 'Kick'])
  deepEqual(ann.fl.channels('p1'), [0.5, 0.7, 0.5])
  equal(ben.log.filter((line) => line === 'channel Pad: Rare is not installed').length, 1)
})

test('what names a channel that an FL could not make survives the edits made there', async (t) => {
  const studio = studioFor(t)
  const clip = (at: number, token: string): Json => [at, token, 96]
  const end = (token: string): Json => ['c', token, 1]
  const ann = await studio.enter('Ann', (fl) => {
    const [pad, kick] = [fl.addChannel('Pad', 'Rare', 2), fl.addChannel('Kick')]
    fl.set(`ch.${fl.addChannel('Layer', '', 3)}.children`, [pad, kick])
    fl.set(`ch.${fl.addChannel('Envelope', '', 5)}.target`, [end(pad), end(kick)])
    fl.set('links', [[end(pad)], [end(kick)]])
    for (const key of ['cl.0.t1', 'cl.0.t2']) fl.set(key, [clip(0, kick), clip(96, pad)])
  })
  const ben = await studio.enter('Ben', (fl) => fl.missingPlugins.add('Rare'))
  const writes = ben.fl.writes
  const edits: [bens: string, value: Json, anns: string, expected: Json][] = [
    ['cl.0.t1', [clip(192, 'Ben1')], 'cl.0.t1', [clip(96, 'Ann1'), clip(192, 'Ann2')]],
    ['cl.0.t2', null, 'cl.0.t2', [clip(96, 'Ann1')]],
    ['links', [], 'links', [[end('Ann1')]]],
    ['ch.Ben2.children', [], 'ch.Ann3.children', ['Ann1']],
    ['ch.Ben3.target', [], 'ch.Ann4.target', [end('Ann1')]],
  ]
  for (const [bens, value, anns, expected] of edits) {
    ben.fl.set(bens, value)
    await studio.settle()
    deepEqual([anns, ann.fl.get(anns)], [anns, expected])
  }
  equal(ben.fl.writes, writes, 'an echo written back would undo the next edit')

  ann.fl.deleteChannel('Ann1')
  await studio.settle()
  ben.fl.set('cl.0.t1', [])
  await becomes(() => ann.fl.get('cl.0.t1'), [])
})

test("a substitute's state stays in its FL", async (t) => {
  const studio = studioFor(t)
  const ann = await studio.enter('Ann', (fl) => {
    fl.set(`ch.${fl.addChannel('Lead', 'Nova', 2)}.state`, ['%FLStudioFactoryData%/Nova.fst'])
    fl.addChannel('Kick')
  })
  const ben = await studio.enter('Ben', (fl) => fl.substitutes.set('Nova', 'Plain'))
  await eventually(() => ok(ben.fl.get('ch.Ben1.state')))
  await studio.settle()
  // A factory file needs no upload, so the two would arrive in this order.
  for (const token of ['Ben1', 'Ben2'])
    ben.fl.set(`ch.${token}.state`, ['%FLStudioFactoryData%/Plain.fst'])
  await becomes(
    () => ann.fl.channels('state').map((state) => (state as string[])[0]),
    ['%FLStudioFactoryData%/Nova.fst', '%FLStudioFactoryData%/Plain.fst'],
  )
})

test('an answer that does not list the rack deletes no channel', async (t) => {
  const studio = studioFor(t)
  const ann = await studio.enter('Ann', (fl) => fl.addChannel('Kick'))
  const ben = await studio.enter('Ben')
  ben.fl.rackFailure = 'a dialog is open'
  ann.fl.addChannel('Hat')
  await studio.settle()
  deepEqual(ann.fl.channels(), ['Kick', 'Hat'])
  ben.fl.rackFailure = undefined
  ann.fl.addChannel('Clap')
  await becomes(() => ben.fl.channels(), ['Kick', 'Hat', 'Clap'])
})

test('play travels with its start time, translated between two clocks', async (t) => {
  const studio = studioFor(t)
  const [ann, ben] = [await studio.enter('Ann'), await studio.enter('Ben', undefined, 5000)]
  await becomes(() => ben.session.client.clockOffset, -5000)
  ann.session.setSwitch('play', true)
  await studio.settle()
  ann.fl.set('playgo', [96, 10_000])
  ann.fl.set('pl.1.live', 3)
  await becomes(() => [ben.fl.get('playgo'), ben.fl.get('pl.1.live')], [[96, 15_000], 3])
})

test('a slow download of an older sample does not replace the newer one', async (t) => {
  const studio = studioFor(t)
  const ann = await studio.enter('Ann', (fl) => fl.addChannel('Kick'))
  const ben = await studio.enter('Ben')
  const slow = Promise.withResolvers<void>()
  ben.downloadsWaitFor = slow.promise
  ann.fl.set('ch.Ann1.sample', file(studio, 'older'))
  await eventually(() => ok(ben.fl.notices.includes("Ann: Kick's sample")))
  ben.downloadsWaitFor = undefined
  ann.fl.set('ch.Ann1.sample', file(studio, 'newer'))
  await becomes(() => loaded(ben, 'ch.Ben1.sample'), 'newer')
  slow.resolve()
  const folder = join(studio.folder, 'Ben')
  await eventually(() =>
    ok(readdirSync(folder).some((sha) => existsSync(join(folder, sha, 'older.wav')))),
  )
  await studio.settle()
  equal(loaded(ben, 'ch.Ben1.sample'), 'newer')
})

test("the sound that a guest's FL opened with never replaces the session's; later changes travel", async (t) => {
  const studio = studioFor(t)
  const ann = await studio.enter('Ann', (fl) =>
    fl.set(`ch.${fl.addChannel('Lead', 'Nova', 2)}.state`, file(studio, 'patch')),
  )
  await eventually(() => ok(ann.session.client.doc.children('session', 'channel')[0]?.props.state))
  const slow = Promise.withResolvers<void>()
  const ben = await studio.enter('Ben', (fl) => {
    studio.members[1]!.downloadsWaitFor = slow.promise
    fl.set(`ch.${fl.addChannel('Lead', 'Nova', 2)}.state`, file(studio, 'opened'))
  })
  ben.fl.set('ch.Ben1.state', file(studio, 'reported'))
  await studio.settle()
  slow.resolve()
  await becomes(() => loaded(ben, 'ch.Ben1.state'), 'patch')
  await studio.settle()
  ann.fl.set('ch.Ann1.state', file(studio, 'tweaked'))
  await becomes(() => loaded(ben, 'ch.Ben1.state'), 'tweaked')
})

test('samples that could not travel while the connection was down follow once it is back', async (t) => {
  const studio = studioFor(t)
  const ann = await studio.enter('Ann', (fl) => {
    for (const name of ['Kick', 'Hat', 'Clap']) fl.addChannel(name)
  })
  const ben = await studio.enter('Ben')
  const failures = (): number => ben.log.filter((line) => line.endsWith('fetch failed')).length
  ben.transfersFail = true
  for (const token of ['Ben1', 'Ben3']) ben.fl.set(`ch.${token}.sample`, file(studio, 'bens'))
  await becomes(failures, 2)
  for (const token of ['Ann2', 'Ann3']) ann.fl.set(`ch.${token}.sample`, file(studio, 'anns'))
  await becomes(failures, 4)
  ben.transfersFail = false
  ben.session.client.drop()
  for (const member of [ann, ben])
    await becomes(
      () => member.fl.project.rack.map((token) => loaded(member, `ch.${token}.sample`)),
      ['bens', 'anns', 'anns'],
    )
})

test('a channel of a project that a stranger made has no private file shared as its sample', async (t) => {
  const studio = studioFor(t)
  const ann = await studio.enter('Ann', (fl) => {
    const [key] = file(studio, 'id_rsa', '') as [string]
    const link = join(studio.folder, 'Kick.wav')
    symlinkSync(key, link)
    for (const path of [key, link]) fl.set(`ch.${fl.addChannel('Kick')}.sample`, [path, path])
    fl.set(`ch.${fl.addChannel('Hat')}.sample`, file(studio, 'hat'))
  })
  await becomes(
    () => ann.session.client.doc.children('session', 'channel').map(({ props }) => !!props.sample),
    [false, false, true],
  )
})
