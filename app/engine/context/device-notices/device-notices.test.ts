import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Props } from '@vantoro/core'
import {
  emptyMessage,
  leftOutMessage,
  notInstalledMessage,
  partialNotSharedMessage,
  unsharedMessage,
  unsharedSummary,
} from './index.ts'

const file = { sha256: 'a'.repeat(64), name: 'a.adv', size: 1 }

function says(text: string | null, expected: RegExp | null): void {
  if (expected) assert.match(text ?? '', expected)
  else assert.equal(text, null)
}

test('only devices that the others get incomplete have a notice', () => {
  const max = 'MxDeviceAudioEffect'
  const cases: [Props, RegExp | null][] = [
    [{ className: 'PluginDevice' }, null],
    [{ className: 'Eq8' }, null],
    [{ className: 'OriginalSimpler' }, null],
    [{ className: max, insertName: 'LFO' }, null],
    [{ className: max, insertName: ' Max  Audio\tEffect ' }, /^X is a Max .* it\): Vantoro shares/],
    [{ className: 'Hybrid', 'x:ir_category_index': 2 }, null],
    [{ className: 'Hybrid', 'x:ir_category_index': 9 }, /without its own impulse response/],
    [{ className: 'DrumCell' }, /the others get an empty Drum Sampler/],
    [
      { className: 'DrumGroupDevice' },
      /^X is shared as an empty Drum Rack: .* not its pads.* in this Live\)$/,
    ],
  ]
  for (const [props, expected] of cases) says(unsharedMessage('X', props), expected)
  says(
    unsharedMessage('X', { className: 'OriginalSimpler' }, true, 'no room'),
    /one sample into it \(it couldn't be saved as a preset: no room\)$/,
  )
})

test('a device that was added without its contents says why', () => {
  const simpler = { className: 'OriginalSimpler', file }
  const rack = { className: 'DrumGroupDevice', preset: file }
  says(emptyMessage('X', simpler, true), null)
  says(emptyMessage('X', simpler, false), /^X was added without its sample/)
  says(emptyMessage('X', rack, true, { loaded: true }), null)
  says(emptyMessage('X', rack, true, { loaded: false, why: 'broken' }), /empty Drum Rack: broken$/)
  says(emptyMessage('X', rack, true), /can't load device presets/)
  says(emptyMessage('X', { className: 'Eq8', preset: file }, true), null)
  says(emptyMessage('X', { className: 'InstrumentVector' }, true), /without its user wavetables/)
})

test('lists of names are counted, cut and put in the right number', () => {
  says(partialNotSharedMessage('X', ['a', 'b', 'c']), /without a, b and c \(.* take those away/)
  says(leftOutMessage('X', ['C:\\p\\A.AMXD']), /to a Max patch .* \(“A.AMXD”\): it is missing/)
  says(
    leftOutMessage('X', ['/a.wav', '/b.amxd', '/c.amxd', '/d.wav', '/e.wav']),
    /to 5 files .* \(“a.wav”, “b.amxd”, “c.amxd” and 2 more\): they are missing/,
  )
  says(unsharedSummary(['Kit']), /^1 device is shared without its contents \(“Kit”\)/)
})

test('a missing plug-in is told by its format and by what plays instead', () => {
  says(notInstalledMessage('X', 'P', 'vst2', false, 'win32'), /P as a VST2 .* a VST3 of that/)
  says(notInstalledMessage('X', 'P', null, true, 'win32'), /found it yet\)\. .* can render it$/)
  says(notInstalledMessage('X', 'P', 'au', true, 'win32'), /only Live on a Mac loads/)
  says(notInstalledMessage('X', 'P', 'au', true, 'darwin'), /by itself; meanwhile the track/)
})
