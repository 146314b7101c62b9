// The same functions on presets and racks that real Lives saved.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { realFiles, withReal } from '../../../../test/real-files.ts'
import { sha256Hex } from '../../live/index.ts'
import {
  CORE_LIBRARY_ID,
  PLUGIN_CLASSES,
  contentKey,
  entriesOf,
  fileChains,
  fillTemplate,
  isPackSample,
  isSharedPatch,
  isUserSample,
  packRefOf,
  presetXml,
  scanFileRefs,
  stripMaxDevices,
  toTemplate,
  unholdDevices,
} from './index.ts'
import { presetOwnDevice } from './preset-devices.ts'
import type { TemplatePlan } from './index.ts'

const ANY = withReal('adg', 'adv')
const count = (xml: string, pattern: RegExp): number => xml.match(pattern)?.length ?? 0
const outsideFileRefs = (xml: string): string[] => xml.split(/<FileRef[ >][^]*?<\/FileRef>/)

test('a template that is filled again differs only in its file references', ANY, () => {
  for (const { name, xml: read } of realFiles('adg', 'adv')) {
    const xml = read()
    assert.equal(presetXml(Buffer.from(xml)), xml, name)
    const blocks = scanFileRefs(xml)
    assert.equal(blocks.length, count(xml, /<\/FileRef>/g), name)
    const played = blocks.filter(
      (block) =>
        !block.inPresetRef && (isUserSample(block) || isSharedPatch(block) || isPackSample(block)),
    )
    const plans = new Map<number, TemplatePlan>()
    for (const block of played.filter(isPackSample)) {
      plans.set(block.start, { kind: 'file', sha: sha256Hex(block.path), pack: packRefOf(block) })
    }
    const template = toTemplate(
      xml,
      new Map(played.map(({ path }) => [path, sha256Hex(path)])),
      plans,
    )
    const here = (path: string): string => `/ben/$& & ${sha256Hex(path)}`
    const filled = fillTemplate(
      template,
      new Map(played.map(({ path }) => [sha256Hex(path), here(path)])),
      new Map(),
    )
    assert.deepEqual(outsideFileRefs(filled), outsideFileRefs(xml), name)
    const after = scanFileRefs(filled)
    for (const block of played)
      assert.equal(after[blocks.indexOf(block)]!.path, here(block.path), name)
  }
})

test('where a sample once came from is found, but never shared', ANY, () => {
  for (const { name, xml: read } of realFiles('adg', 'adv')) {
    const xml = read()
    const blocks = scanFileRefs(xml)
    const origins = blocks.filter(({ isOrigin }) => isOrigin)
    assert.equal(origins.length, count(xml, /<OriginalFileRef>\s*<FileRef/g), name)
    assert.ok(!origins.some((block) => isUserSample(block) || isPackSample(block)), name)
    const core = blocks.filter(({ pack }) => pack === 'Core Library')
    assert.ok(
      core.every(({ packId }) => packId === CORE_LIBRARY_ID),
      name,
    )
  }
})

test("the content key stays with Live's running numbers, and moves with a knob", ANY, () => {
  for (const { name, xml: read } of realFiles('adg', 'adv')) {
    const xml = read()
    const renumbered = xml.replace(
      /( Id="|LomId\w* Value=")(\d+)/g,
      (_, before: string, number: string) => `${before}${Number(number) + 7}`,
    )
    assert.notEqual(renumbered, xml)
    assert.equal(contentKey(renumbered), contentKey(xml), name)
    assert.notEqual(
      contentKey(xml.replace('<Manual Value="true"', '<Manual Value="false"')),
      contentKey(xml),
      name,
    )
  }
})

test("the walk finds every device of a rack, and every plug-in's switch", ANY, () => {
  for (const { name, xml: read } of realFiles('adg', 'adv')) {
    const xml = read()
    const rack = fileChains(xml)
    assert.equal(rack !== null, name.endsWith('.adg'), name)
    assert.equal(presetOwnDevice(xml)!.cls.endsWith('GroupDevice'), rack !== null, name)
    if (!rack) continue
    const entries = [...entriesOf(rack.chains)]
    // Each chain has a mixer, which is written like a device, and the rack itself is no entry.
    const written = count(xml, /<(?:AbletonDevice|GroupDevice|Au|Vst3?)Preset[ >]/g)
    assert.equal(entries.length, written - count(xml, /<MixerPreset>/g) - 1, name)

    const plugins = entries.filter(([, { cls }]) => PLUGIN_CLASSES.has(cls))
    assert.equal(plugins.length, count(xml, /<(?:Au|Vst3?)Preset /g), name)
    const all = (on: boolean) => unholdDevices(xml, new Map(entries.map(([path]) => [path, on])))
    assert.equal(all(false).length - all(true).length, plugins.length, name)

    const { xml: cut, removed, whole } = stripMaxDevices(xml)
    assert.ok(!whole && !cut.includes('<MxDevice'), name)
    assert.equal(
      [...entriesOf(fileChains(cut)!.chains)].length,
      entries.length - removed.length,
      name,
    )
  }
})
