import { deepEqual, equal, rejects } from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { noopLogger } from '@vantoro/core'
import type { FileRef, PeerInfo } from '@vantoro/core'
import { thisComputer } from '../../live/index.ts'
import { device, liveSet, value } from '../compare/sets.testing.ts'
import { compareModels, verifyModel } from '../compare/index.ts'
import { Conversation } from './conversation.ts'
import { planResync } from './plan-resync.ts'
import { findPeer, resyncLine } from './resync-texts.ts'
import { returnFiles } from './return-files.ts'
import { SetCopies } from './set-copies.ts'
import { rewriteTrackIds, trackIdsIn } from './track-ids.ts'
import type { ResyncContext, ResyncOutcome } from './types.ts'

function plan(here: string, there: string, chains = true) {
  const [mine, theirs] = [verifyModel(here), verifyModel(there)]
  const { steps, left } = planResync({
    report: compareModels(mine, theirs),
    mine: mine.elements,
    theirs: theirs.elements,
    returns: returnFiles(there),
    idAt: () => null,
    chains,
  })
  return { entries: steps.map(({ entry }) => entry), left: left.map(({ why }) => why) }
}

const RED = value('Color', 1)
const main = (devices: string, members = ''): string =>
  `<MainTrack>${members}<DeviceChain><DeviceChain><Devices>${devices}</Devices></DeviceChain></DeviceChain></MainTrack>`

test('a group is replaced with its members, and a new track goes before the next one outside groups', () => {
  const group = { name: 'Group', id: 'grp', tag: 'GroupTrack', number: 7 }
  const member = { name: 'Member', id: 'mem', group: 7 }
  const here = liveSet([group, member, { name: 'No id' }, { name: 'Mine', id: 'own' }], main(''))
  const there = liveSet(
    [
      { name: 'First', id: 'new1' },
      { ...group, members: RED },
      { ...member, members: RED },
      { name: 'Second', id: 'new2' },
      { name: 'No id', id: 'noid', members: RED },
      { name: 'Last', id: 'new3' },
    ],
    main(device('Eq8', 0)) + RED,
  )
  deepEqual(plan(here, there), {
    entries: [
      { src: 1, id: 'grp' },
      { src: 4, place: 2 },
      { src: 0, before: 'grp' },
      { src: 3, beforePlace: 2 },
      { src: 5, before: null },
      { src: -4, main: true, devices: true },
    ],
    left: ["the Set's own settings are Vantoro's to write", "only this computer's Set has it"],
  })
  equal(plan(here, there, false).left.length, 3)
  deepEqual(plan(liveSet([], main('')), liveSet([], main('', RED))), {
    entries: [],
    left: ["the Main track's settings are Vantoro's to write"],
  })
})

test("a return comes with its sends, named by this Live's ids", () => {
  const old = { name: 'A', tag: 'ReturnTrack' }
  const here = liveSet([
    { name: 'Keys', id: 'keys', sends: [0.1] },
    { ...old, id: 'a-here', sends: [0] },
  ])
  const there = liveSet(
    [
      { name: 'Keys', id: 'keys', sends: [0.5, 0.1] },
      { name: 'B', id: 'b', tag: 'ReturnTrack', sends: [0, 0.25] },
      { ...old, id: 'a-there', sends: [0.75, 0] },
    ],
    `<SendsPre>${value('SendPreBool', 'true')}${value('SendPreBool', 'false')}</SendsPre>`,
  )
  const into = [
    { id: 'keys', value: 0.5 },
    { id: 'a-here', value: 0.75 },
  ]
  const file = { pre: true, sends: [{ to: 'a-here', value: 0.25, on: true }], into }
  deepEqual(plan(here, there).entries.at(-1), { src: 1, ret: true, before: 'a-here', file })
})

test('track ids are rewritten in both kinds of quotes, and never by something unsafe', () => {
  const view = (a: string, b: string): string =>
    `<A Value="{&quot;kestrin.id&quot;: &quot;${a}&quot;}"/><B Value='{"kestrin.id":"${b}"}'/>`
  equal(
    rewriteTrackIds(
      view('a', 'b'),
      new Map(trackIdsIn(view('a', 'b')).map((id) => [id, `${id}2`])),
    ),
    view('a2', 'b2'),
  )
  equal(rewriteTrackIds(view('a', 'b'), new Map([['a', '"/><x']])), view('a', 'b'))
})

test('each ask gets one copy, and the 8 newest answers are published while they are asked for', async () => {
  let copies = 0
  const client = { clientId: 'me', peers: [], features: [], toRelayTime: () => null }
  const conversation = new Conversation(
    { client, computer: thisComputer(), log: noopLogger },
    { advertise: () => {}, report: () => {} },
    { dir: '' },
    async () => ({ sha256: '', name: '', size: ++copies }),
  )
  const answeredAfter = async (askers: string, n: number, role = 'editor'): Promise<string> => {
    const focus = { resync: { ask: { from: 'me', n } } }
    const peers = askers.split('').map((clientId) => ({ clientId, focus, role }) as PeerInfo)
    conversation.onPeers(peers)
    await turn()
    return (conversation.words()?.give ?? []).map(({ to }) => to).join('')
  }
  deepEqual([await answeredAfter('abcdefghi', 1), copies], ['bcdefghi', 9])
  deepEqual([await answeredAfter('abc', 1), copies], ['abc', 9])
  deepEqual([await answeredAfter('a', 2), copies], ['a', 10])
  const asks = Array.from({ length: 50 }, (_, i) => answeredAfter('a', 3 + i))
  deepEqual([(await Promise.all(asks)).at(-1), copies], ['a', 11])
  // A class that watches.
  deepEqual([await answeredAfter('vwxyz', 1, 'viewer'), copies], ['vwxyz', 12])
  deepEqual([await answeredAfter('vwxyz', 2, 'viewer'), copies], ['vwxyz', 12])
})

test('a manifest of no size or a huge one is not even fetched', async () => {
  const context = { computer: thisComputer() } as Partial<ResyncContext> as ResyncContext
  const fetched: number[] = []
  const fetch = async ({ size }: FileRef) => {
    fetched.push(size)
    throw new Error('gone')
  }
  const hooks = { apart: () => Promise.reject(new Error('nothing to read')) }
  const files = { fetch, share: async () => null, missing: async () => [] }
  const copies = new SetCopies(context, files, hooks, { dir: '' })
  for (const size of [0, 2 ** 30, 300]) {
    const manifest = { sha256: 'a'.repeat(64), name: 'resync.json', size }
    await rejects(copies.fetchCopy(manifest, 'Ann', null, () => {}))
  }
  deepEqual(fetched, [300])
})

test('a collaborator is found by their name or its beginning', () => {
  const found = (names: string[], name: string): string => {
    const peer = findPeer(
      names.map((one) => ({ name: one }) as PeerInfo),
      name,
    )
    return typeof peer === 'string' ? peer : peer.name
  }
  equal(found([], ''), 'Nobody else is in this session.')
  equal(found(['Ann'], ' '), 'Ann')
  for (const [name, answer] of [
    ['', 'Say whose Set: Anna, Ann, Ben.'],
    ['ann', 'Ann'],
    ['b', 'Ben'],
    ['an', 'More than one collaborator is called that: Anna, Ann.'],
    [' Cy ', 'Nobody called Cy is in this session (Anna, Ann, Ben).'],
  ] as const) {
    equal(found(['Anna', 'Ann', 'Ben'], name), answer)
  }
})

test('an outcome is one sentence', () => {
  const counts = { replaced: 0, inserted: 0, undoSteps: 0, otherIds: 0, ms: 0 }
  const line = (outcome: Partial<ResyncOutcome>): string =>
    resyncLine({
      ok: false,
      from: 'Ann',
      same: true,
      failed: [],
      left: [],
      remaining: [],
      ...counts,
      ...outcome,
    })
  equal(
    line({ replaced: 1, inserted: 2, undoSteps: 3 }),
    'Resynced from Ann: 1 track replaced, 2 tracks added (3 Undo steps); your Set is now the same as theirs.',
  )
  const left = [
    { key: '', kind: 'track', name: 'Mine', why: '' },
    { key: '', kind: 'set', name: 'the Set', why: '' },
  ] as const
  equal(
    line({
      same: false,
      remaining: ['…'],
      left: [...left],
      failed: [{ name: 'Keys', why: 'frozen' }],
    }),
    'Resynced from Ann: nothing to replace; still different: "Mine", the Set; left: Keys (frozen).',
  )
})
