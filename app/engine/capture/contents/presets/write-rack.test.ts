/*
 * Sends shapes through writeRack and parses what it wrote back into the same tokens with shapeOf,
 * so the expected and the written arrangement compare directly. A small made-up rack covers moves,
 * additions and refusals; real racks then show that the entries already there keep their text.
 * Plug-in lookups and Live's exports are answered by stubs in rewrite.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PLUGIN_CLASSES, entriesOf, fileChains } from '../../../sets/index.ts'
import type { FileChain } from '../../../sets/index.ts'
import { realFiles, withReal } from '../../../../../test/real-files.ts'
import { device, preset, rack, vst3 } from '../../../sets/presets/preset.testing.ts'
import { writeRack } from './write-rack.ts'

const shapeOf = (chains: FileChain[]): string[] =>
  chains.flatMap(({ place, entries }) => [
    `[${place}`,
    ...entries.flatMap(({ cls, chains: inner }) => [cls, ...shapeOf(inner)]),
    ']',
  ])

/** `homes`: for each of Live's plug-ins, its path in the file; one without is new and installed here. */
function rewrite(xml: string, shape: string[], homes: Record<string, string>, said?: string) {
  // An empty home counts as installed, and so does any plug-in once `said` is given; the others
  // are missing here, which changes the message when no entry is found for one.
  const plugins = Object.entries(homes).map(
    ([path, home]) => [path, { object: home, missing: home !== '' && !said, said }] as const,
  )
  return writeRack({
    xml,
    shape,
    plugins: new Map(plugins),
    fileOf: (object) => object,
    fileSaid: () => 'uid:00000001:1',
    // Path 2.1 is the one device whose export fails, which the case with two Eq8s in chain 2
    // relies on.
    exportOf: async (path) =>
      path === '2.1' ? null : preset(`<Eq8><Saved Value="${path}" /></Eq8>`),
  })
}

const FILE = preset(rack([[device('Eq8'), vst3([1])], [rack([[vst3([2])]])], []]))
const tokens = (shape: string): string[] =>
  shape.replaceAll('P', 'PluginDevice').replaceAll('R', 'InstrumentGroupDevice').split(' ')

test('a rack is rearranged to what Live reports', async () => {
  // `uids` gives the plug-ins in file order: plug-in 1 moved to chain 2 comes after plug-in 2,
  // hence 21. The last case reports no plug-ins, so chain 0's is matched as the only one on both
  // sides.
  const cases: [shape: string, homes: Record<string, string>, uids: string][] = [
    ['[0 P Eq8 ] [1 R [0 P ] ] [2 ]', { '0.0': '0.1', '1.0.0.0': '1.0.0.0' }, '12'],
    ['[0 Eq8 ] [1 R [0 P Eq8 ] ] [2 P ]', { '2.0': '0.1', '1.0.0.0': '1.0.0.0' }, '21'],
    // Two plug-ins that changed places leave every chain with the classes it had.
    ['[0 Eq8 P ] [1 R [0 P ] ] [2 ]', { '0.1': '1.0.0.0', '1.0.0.0': '0.1' }, '21'],
    ['[0 Eq8 P ] [1 ] [2 ]', {}, '1'],
  ]
  for (const [shape, homes, uids] of cases) {
    const written = await rewrite(FILE, tokens(shape), homes)
    assert.ok('xml' in written, shape)
    assert.deepEqual(shapeOf(fileChains(written.xml)!.chains), tokens(shape))
    assert.equal(written.xml.match(/(?<=Fields.0 Value=")\d/g)!.join(''), uids, shape)
    // Ids follow the position in the chain: in the first case the Eq8 goes from index 0 to 1.
    const second = fileChains(written.xml)!.chains[0]!.entries[1]
    if (second?.cls === 'Eq8') assert.match(written.xml.slice(second.start), /^<\w+ Id="1"/)
  }
})

test("a change that can't be written says why", async () => {
  const homes = { '0.1': '0.1', '1.0.0.0': '1.0.0.0' }
  // `more` is laid over `homes`. In the fifth case two devices claim 0.1, and the second finds it
  // already taken.
  const cases: [shape: string, why: RegExp, more?: Record<string, string>, said?: string][] = [
    ['[0 Eq8', /did not say/],
    ['[0 Eq8 P ] [1 R [0 P ] ] [2 ]', /nothing of what/],
    ['[0 Eq8 P ] [1 R [0 P ] [1 ] ] [2 ]', /a chain of it was added/],
    ['[0 Eq8 P ] [1 R [0 P ] ] [2 P ]', /a plug-in was put into it/, { '2.0': '' }],
    ['[0 Eq8 P ] [1 R [0 P ] ] [2 P ]', /was moved, or can't be found/, { '2.0': '0.1' }],
    ['[0 Eq8 P ] [1 R [0 P ] ] [2 Eq8 Eq8 ]', /can't write the Eq8/],
    ['[0 Eq8 P ] [1 ] [2 ]', /is not the one/, {}, 'other:00000001:1'],
  ]
  for (const [shape, why, more, said] of cases) {
    const written = await rewrite(FILE, tokens(shape), { ...homes, ...more }, said)
    assert.match('why' in written ? written.why : 'written', why)
  }
})

test('a device put into a real rack leaves all others as they were', withReal('adg'), async () => {
  for (const { name, xml: read } of realFiles('adg')) {
    const xml = read()
    const { chains } = fileChains(xml)!
    const entries = [...entriesOf(chains)]
    const plugins = entries.filter(([, { cls }]) => PLUGIN_CLASSES.has(cls))
    // The last token closes the last outer chain, so the Eq8 lands at that chain's end.
    const shape = shapeOf(chains).toSpliced(-1, 0, 'Eq8')
    const written = await rewrite(
      xml,
      shape,
      Object.fromEntries(plugins.map(([path]) => [path, path])),
    )
    assert.ok('xml' in written, name)
    assert.deepEqual(shapeOf(fileChains(written.xml)!.chains), shape, name)
    for (const [, { start, end }] of entries) {
      // Compared from the end of the first tag, since the Id in it may be renumbered.
      assert.ok(written.xml.includes(xml.slice(xml.indexOf('>', start), end)), name)
    }
  }
})
