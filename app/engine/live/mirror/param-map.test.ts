import assert from 'node:assert/strict'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { test } from 'node:test'
import type { DocNode } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { grownParams } from './grown-params.ts'
import { listedOnceLoaded, notAKnobNow, translateParamKeys } from './param-keys.ts'
import { mapParams } from './param-map.ts'
import { paramMapResolver } from './param-map-resolver.ts'
import { ParamRenames } from './param-renames.ts'

/** "Name" from 0 to 1, "Name:5" from 0 to 5, "Name!" a switch. */
const params = (...list: string[]) =>
  list.map((text) => {
    const [n = '', max = '1'] = text.replace('!', '').split(':')
    return { n, min: 0, max: Number(max), ...(text.endsWith('!') && { q: true }) }
  })

test('a parameter is matched by position, name, alias and its neighbours', () => {
  const renames = new ParamRenames()
  const cases: [deviceClass: string, want: string[], have: string[], live: number[]][] = [
    ['Eq8', ['On!', 'Gain'], ['On!', 'Gain'], [0, 1]],
    ['Eq8', ['On!', 'Gain', 'Freq'], ['Freq', 'On!', 'New', 'Gain'], [1, 3, 0]],
    // Parameters of the same name are matched by position only.
    ['Eq8', ['A', 'B', 'B'], ['A', 'X:9', 'B', 'B'], [0, -1, 2]],
    ['Delay', ['On!', 'Mod Freq:9'], ['On!', 'Sync', 'LFO Freq:9'], [0, 2]],
    ['Delay', ['On!', 'Mod Freq:9'], ['On!', 'Sync', 'LFO Freq:8'], [0, -1]],
    ['Eq8', ['On!', 'a:2', 'b:3', 'End'], ['New', 'On!', 'c:2', 'd:3', 'End'], [1, 2, 3, 4]],
    // Crossing matches stop the filling of gaps.
    ['Eq8', ['X', 'Y', 'a:2', 'Z', 'b:3'], ['Y', 'X', 'q:2', 'Z', 'r:3', 's'], [1, 0, -1, 3, -1]],
  ]
  for (const [deviceClass, want, have, live] of cases) {
    const map = mapParams(deviceClass, params(...want), params(...have), renames)!
    assert.deepEqual(
      want.map((_, index) => map.toLive(index)),
      live,
      `${want.join()} in ${have.join()}`,
    )
    assert.deepEqual(
      map.missing,
      [...live.keys()].filter((index) => live[index] === -1),
    )
    for (const [doc, at] of live.entries()) if (at >= 0) assert.equal(map.toDoc(at), doc)
  }
  assert.equal(mapParams('PluginDevice', [], []), null)
})

test('what a newer Live appends travels under its own index and may join the list', () => {
  const [want, have] = [params('On!', 'A'), params('On!', 'A', 'B', 'C')]
  const map = mapParams('Eq8', want, have)!
  assert.deepEqual([map.toLive(3), map.toDoc(3), map.toDoc(4), map.extra], [3, 3, -1, []])
  assert.deepEqual(grownParams('Eq8', want, have, undefined, false), [2, 3])
  assert.equal(grownParams('DrumGroupDevice', want, have, undefined, true), null)

  // With parameters of the session missing here, only the section of a switch that is on may.
  const older = params('On!', 'Old', 'LFO!', 'End')
  const newer = params('On!', 'LFO!', 'Rate', 'End')
  const on = (value: number) => grownParams('Eq8', older, newer, undefined, false, () => value)
  assert.deepEqual([on(1), on(0)], [[2], null])
})

test('keys are renumbered, and those without a place are named', () => {
  const props = { 'p:0': 1, 'ov:p:2': true, 'p:1': 5, name: 'x' }
  const same = mapParams('Eq8', params('A'), params('A'))!
  assert.equal(translateParamKeys(props, same, 'toLive'), props)
  const map = mapParams('Eq8', params('A', 'B:7', 'C'), params('C', 'A'))!
  const dropped: string[] = []
  const live = { 'p:1': 1, 'ov:p:0': true, name: 'x' }
  assert.deepEqual([translateParamKeys(props, map, 'toLive', dropped), dropped], [live, ['p:1']])

  const delay = { className: 'Delay', params: params('On!', 'L Time') }
  assert.equal(notAKnobNow({ ...delay, 'x:compatibility_mode': true }, 'p:1'), true)
  assert.equal(notAKnobNow(delay, 'p:1'), false)
  assert.equal(listedOnceLoaded('OriginalSimpler', 'Fe R < Vel'), true)
})

test('a name met in another version is learned once and kept for later sessions', async (t) => {
  const file = join(temporaryFolder(t), 'new', 'param-renames.json')
  const clock = new ManualClock()
  const renames = new ParamRenames(file, undefined, clock)
  const node = (n: string): DocNode => ({
    id: 'dddd',
    type: 'device',
    parent: 'tttt',
    order: 'a0',
    props: { className: 'Eq8', params: params('On!', n) as never },
  })
  const [session, live] = [node('Width'), node('Breadth')]
  const resolve = paramMapResolver(
    () => session,
    () => live,
    renames,
  )
  const map = resolve('dddd')
  assert.equal(resolve('dddd'), map, 'cached')
  assert.deepEqual([renames.generation, renames.pairs('Eq8')], [1, [['Breadth', 'Width']]])
  clock.run('2 s')
  const stored = await readFile(file, 'utf8')
  assert.deepEqual(JSON.parse(stored), { v: 1, classes: { Eq8: [['Breadth', 'Width']] } })
  assert.equal(new ParamRenames(file).known('Eq8', 'Width', 'Breadth'), true)

  const many = Array.from({ length: 2500 }, (_, at) => [`a${at}`, at === 0 ? 'x'.repeat(129) : 'b'])
  await writeFile(file, JSON.stringify({ classes: { Eq8: many, Odd: 7 } }))
  assert.equal(new ParamRenames(file).pairs('Eq8').length, 1999)
})
