import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  PLAYER_CLASS_ID,
  contentKey,
  entriesOf,
  fileChains,
  fillTemplate,
  isPackSample,
  isSharedPatch,
  isUnresolvedSample,
  isUserSample,
  packRefOf,
  presetBeyond,
  presetBytes,
  presetXml,
  scanFileRefs,
  stripMaxDevices,
  toTemplate,
  unescapeXmlValue,
  unholdDevices,
} from './index.ts'
import type { FileRefBlock, TemplatePlan } from './index.ts'
import { PLACEHOLDER } from './file-refs.ts'
import { device, fileRef, maxDevice, preset, rack, vst3 } from './preset.testing.ts'

const [A, B, C] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string]
const OTHER_PLUGIN = [1, 2, 3, 4]

test('references are told apart by their fields and by where they stand', () => {
  const kinds = { isUserSample, isPackSample, isUnresolvedSample, isSharedPatch }
  const inPack = fileRef({ relType: 5, relPath: 'Kick.aif', packId: 'p', pack: 'P' })
  const cases: [string, string | undefined][] = [
    [fileRef({ path: 'C:\\x\\Kick.WAV' }), 'isUserSample'],
    [fileRef({ path: '/x/.wav' }), undefined],
    [fileRef({ path: '/x/Kick.wav', relType: 7 }), undefined],
    [inPack, 'isPackSample'],
    [`<LastPresetRef>${inPack}</LastPresetRef>`, undefined],
    [`<PresetRef />${inPack}<PresetRef></PresetRef>`, 'isPackSample'],
    [fileRef({ path: 'Kick.wav', relType: 0 }), 'isUnresolvedSample'],
    [fileRef({ path: 'D:/Drums/Kick.wav', relType: 0 }), 'isUserSample'],
    [fileRef({ path: '//nas/Drums/Kick.wav', relType: 0 }), 'isUserSample'],
    [fileRef({ path: '/x/Lfo.amxd', relType: 0 }), 'isSharedPatch'],
    [fileRef({ path: '/x/Lfo.amxd', relType: 7 }), undefined],
    [`<OriginalFileRef>${fileRef({ path: '/x/Kick.wav' })}</OriginalFileRef>`, undefined],
  ]
  for (const [xml, kind] of cases) {
    const [block] = scanFileRefs(xml)
    const found = Object.entries(kinds).filter(([, is]) => is(block!))
    assert.deepEqual(
      found.map(([name]) => name),
      kind ? [kind] : [],
      xml,
    )
  }
  assert.deepEqual(scanFileRefs('<FileRef><Path Value="a.wav" />'), [])
  assert.equal(unescapeXmlValue('&amp;lt;&#0;&#x110000;&#xe4;&#65;&nbsp;'), '&lt;äA&nbsp;')
})

test('a template is filled with paths that hold "$&", "&" and backslashes', () => {
  const pack = { relType: 0, relPath: 'Drums/Hat.aif', pack: 'Drums & More', packId: 'p' }
  const xml = [
    fileRef({ path: "/ann/$& $' & co.wav", relPath: '../x.wav' }),
    fileRef({ ...pack, path: '/ann/Hat.aif' }),
    fileRef({ ...pack, path: '/ann/Hat2.aif' }),
    fileRef({ relType: 0, path: 'gone.wav' }),
  ].join('\r\n')
  const blocks = scanFileRefs(xml)
  const plans = new Map<number, TemplatePlan>([
    [blocks[1]!.start, { kind: 'file', sha: B, pack: packRefOf(blocks[1]!) }],
    [blocks[2]!.start, { kind: 'file', sha: C, pack: packRefOf(blocks[2]!) }],
  ])
  const template = toTemplate(xml, new Map([[blocks[0]!.path, A]]), plans)
  assert.ok(!template.includes('/ann/Hat') && !template.includes('co.wav'))
  assert.equal(fillTemplate(template, new Map(), new Map()), template)

  const copies = new Map([
    [A, 'D:\\ben\\$& & $1.wav'],
    [C, 'D:\\ben\\$`.aif'],
  ])
  const filled = [
    fileRef({ relType: 0, path: 'D:/ben/$& & $1.wav' }),
    fileRef({ ...pack, relType: 5, path: 'D:/packs/$&.aif' }),
    fileRef({ relType: 0, path: 'D:/ben/$`.aif' }),
    fileRef({ relType: 0, path: 'gone.wav' }),
  ].join('\r\n')
  assert.equal(fillTemplate(template, copies, new Map([[B, 'D:\\packs\\$&.aif']])), filled)
})

test("a collaborator's template names no file but the session's and what comes with Live", () => {
  const inPack = { relType: 5, relPath: 'Samples/Kick.wav', packId: 'p' }
  const inLive = { relType: 7, relPath: 'Devices/LFO.amxd' }
  const byName = { relType: 0, path: 'Kick.wav' }
  const copy = { relType: 0, path: '/ben/copy.wav' }
  const cases: [Partial<FileRefBlock>, Partial<FileRefBlock>][] = [
    [{ path: '/ben/Kick.wav' }, byName],
    [{ path: 'D:\\ben\\Kick.wav', relType: 3, relPath: 'Samples/Kick.wav' }, byName],
    [{ path: '\\\\evil\\s\\Kick.wav' }, byName],
    [{ path: 'D:Kick.wav' }, byName],
    [{ path: `${PLACEHOLDER}x/../../Kick.wav` }, byName],
    [{ path: `${PLACEHOLDER}${A}/../Kick.wav` }, byName],
    [{ path: 'Kick.wav', relType: 1, relPath: '../../Kick.wav' }, byName],
    [
      { path: 'Kick.wav', relType: 5, packId: 'p', relPath: 'a/..\\../Kick.wav' },
      { ...byName, packId: 'p' },
    ],
    [{ path: 'Kick.wav', relType: 7, relPath: '.. /Kick.wav' }, byName],
    [{ path: '/ben/Kick.wav', relType: 6, relPath: 'Samples/Imported/Kick.wav' }, byName],
    [{ path: 'Kick.wav', relType: 7, relPath: 'C:Kick.wav' }, byName],
    [{ path: PLACEHOLDER + A, relType: 1, relPath: '../Kick.wav' }, copy],
    [
      { path: PLACEHOLDER + B, relType: 1, relPath: '../Kick.wav' },
      { relType: 0, path: PLACEHOLDER + B },
    ],
    [
      { ...inPack, path: '/ben/Kick.wav' },
      { ...inPack, path: inPack.relPath },
    ],
    [
      { ...inLive, path: '/ann/Live/LFO.amxd' },
      { ...inLive, path: inLive.relPath },
    ],
  ]
  const filled = (xml: string): string => fillTemplate(xml, new Map([[A, copy.path]]))
  for (const [from, to] of cases) {
    assert.equal(filled(fileRef(from)), fileRef(to))
    assert.equal(filled(`<FileRef>${fileRef(from)}</FileRef>`), `<FileRef>${fileRef(to)}</FileRef>`)
  }
  assert.equal(filled('<Path Value="//evil/s/Pad.dll" />'), '<Path Value="Pad.dll" />')
  const single = fileRef({ relType: 0, path: 'a' }).replace('"a"', `'/ben/a"b.wav'`)
  assert.equal(filled(single), fileRef({ relType: 0, path: 'a"b.wav' }))
  const named = fileRef({ path: '/ben/Kick.wav' })
  for (const odd of [
    named.replace('<Path ', '<Path Id="0" '),
    named.replace('</FileRef>', '<Path Value="/ben/Kick.wav" /></FileRef>'),
    named.replace('</FileRef>', '<Data>2F62656E</Data></FileRef>'),
    `<Ableton MajorVersion="5" MinorVersion="10.0_377">${fileRef({})}</Ableton>`,
    `<Ableton>${fileRef({})}</Ableton>`,
    '<FileRef><Name Value="Kick.wav" /><Data>2F62656E</Data></FileRef>',
    '<RelativePath><RelativePathElement Dir="ben" /></RelativePath>',
  ])
    assert.throws(() => filled(odd), /in a way that Live doesn't/, odd)
})

test("the content key ignores Live's noise and what has a key of its own, and nothing else", () => {
  const cases: [pattern: string, same: boolean][] = [
    ['<Eq8 Id="#">', true],
    ['<LomId Value="#" />', true],
    ['<DeviceLomId Value="#" /><IsOnLomId Value="-#" />', true],
    ['<UpperDisplayString Value="Bank #" />', true],
    ['<MacroDefaults.12 Value="#" />', true],
    ['<PresetRef><Path Value="#.adv" /></PresetRef>', true],
    ['<Manual Value="0.1234500#" /><Manual Value="1.000000#e-7" />', true],
    ['<DrumBranchPreset Id="#">\r\n\t<Name Value="Kick #" />', true],
    ['<DocumentColorIndex Value="#" />\n\t<AutoColored Value="false" />', true],
    ['<UserName Value="The device #" /><UserName Value="One inside" />', true],
    ['<UserName Value="The device" /><UserName Value="One inside #" />', false],
    ['<Manual Value="0.1234#" />', false],
    ['<SampleEnd Value="123456#" />', false],
    ['<PresetRef /><Manual Value="#" /><PresetRef></PresetRef>', false],
    ['<ParameterId Value="#" />', false],
  ]
  for (const [pattern, same] of cases) {
    const [one, other] = ['1', '2'].map((digit) => contentKey(pattern.replaceAll('#', digit)))
    assert.equal(one === other, same, pattern)
  }
})

test('the Player is cut out with its line, unless it is the preset itself', () => {
  const tap = [...PLAYER_CLASS_ID.slice(0, 3), 9]
  const named = device('PluginDevice').replace(
    '<PluginDevice Id="0"',
    '$& Name="Vantoro Player FX"',
  )
  const kept = [vst3(OTHER_PLUGIN), device('Eq8')]
  const without = preset(rack([kept]))
  const held = preset(rack([[vst3(PLAYER_CLASS_ID), vst3(tap), kept[0]!, named, kept[1]!]]))
  assert.equal(presetXml(presetBytes(held)), without)
  assert.equal(presetXml(Buffer.from(without)), without)
  assert.equal(
    presetXml(Buffer.from(held.replaceAll('\n', '\r\n'))),
    without.replaceAll('\n', '\r\n'),
  )
  const itself = preset('<PluginDevice Id="0" Name="Vantoro Player"></PluginDevice>')
  assert.equal(presetXml(Buffer.from(itself)), itself)
})

test('Max devices are cut by their entries and named after their patches', () => {
  const lfo = maxDevice({ relType: 7, relPath: 'Devices/LFO.amxd' })
  const own = maxDevice({ path: 'C:\\x\\Mine & Yours.AMXD' })
  const xml = preset(rack([[lfo, device('Eq8')], [rack([[own, device('Roar')]])]]))
  assert.deepEqual(stripMaxDevices(xml), {
    xml: preset(rack([[device('Eq8')], [rack([[device('Roar')]])]])),
    removed: ['LFO', 'Mine & Yours'],
    whole: false,
  })
  assert.ok(stripMaxDevices(preset('<MxDeviceInstrument></MxDeviceInstrument>')).whole)

  const runs = (builtin: string | null) => (builtin === 'LFO' ? null : false)
  assert.deepEqual(presetBeyond(xml, new Set(['Roar']), runs), {
    own: false,
    found: [
      { key: 'max:Mine & Yours', name: 'Mine & Yours', max: true },
      { key: 'class:Roar', name: 'Roar', max: false },
    ],
  })
  const racksOff = presetBeyond(xml, new Set(['InstrumentGroupDevice']), () => true)
  assert.deepEqual([racksOff.own, racksOff.found.length], [true, 1])
})

test("held plug-ins get the session's switch back, by their inner path", () => {
  const plugin = (on: boolean) => device('PluginDevice', `<On><Manual Value="${on}" /></On>`)
  const eq = device('Eq8', '<On><Manual Value="false" /></On>')
  const listed = (value: string) => device('PluginDevice', `<Param Index="0" Value="${value}" />`)
  const xml = (on: boolean) =>
    preset(
      rack(
        [
          [vst3(OTHER_PLUGIN, false), vst3(OTHER_PLUGIN, on), eq],
          [listed(on ? '1.0' : '0'), listed('1')],
        ],
        [[rack([[], [plugin(on)]])]],
      ),
    )
  const wanted = new Map(['0.1', '0.2', '1.0', '1.1', 'r0.0.1.0'].map((path) => [path, true]))
  assert.equal(unholdDevices(xml(false), wanted), xml(true))
})

test('chains are read in either form, and a rack that is cut short is refused', () => {
  const classes = (xml: string) =>
    Array.from(entriesOf(fileChains(xml)!.chains), ([path, { cls }]) => `${path} ${cls}`)
  const xml = preset(rack([[], [rack([[vst3(OTHER_PLUGIN)]])]], [[device('Reverb')]]))
  assert.deepEqual(classes(xml), [
    '1.0 InstrumentGroupDevice',
    '1.0.0.0 PluginDevice',
    'r0.0 Reverb',
  ])
  assert.equal(fileChains(xml.slice(0, xml.indexOf('</Reverb>'))), null)
  const elements = `<GroupDevicePreset><Device><R><Chain /><ReturnChain>${device('Delay')}</ReturnChain></R></Device></GroupDevicePreset>`
  assert.deepEqual(classes(elements), ['r0.0 Delay'])
  assert.ok(fileChains(elements)!.chainElements)
})
