// Every device and clip of the files that real Lives saved, from the folder that LIVE_FILES names.
import assert from 'node:assert/strict'
import { readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { gunzipText, scanXml } from '../../live/index.ts'
import { normalizeClip, normalizeDevice } from './index.ts'

const FOLDER = process.env.LIVE_FILES ?? ''
const options = { skip: FOLDER === '' && 'LIVE_FILES names no folder' }

const IDS = / Id="\d+|<(?:\w*LomId|LomIdView|PointeeId|GrooveId) Value="-?\d+/g
const SHOWN =
  /<(?:Is(?:Expanded|Folded|Selected)|BreakoutIsExpanded|LastSelected\w+|\w*ScrollPos\w*|\w+RelativePosition|WinPos[XY]|NoteEditorFold\w+|(?:Left|Right|Anchor|Other)Time|Selected(?:Band|Page)|CurrentOverlay) Value="/g
const KNOB = /(?<=<On>\s*(?:<LomId [^>]*>\s*)?<Manual Value=")\w+/
const SETTING = /<(?:Annotation|Name) Value="/g

function* copiesIn(kind: string): Generator<[where: string, xml: string, isClip: boolean]> {
  for (const name of readdirSync(join(FOLDER, kind))) {
    const xml = gunzipText(readFileSync(join(FOLDER, kind, name)))
    if (kind !== 'sets') {
      yield [name, xml, false]
      continue
    }
    const open: { tag: string; start: number }[] = []
    const found: [string, string, boolean][] = []
    scanXml(xml, {
      open: (tag, _, start) => void open.push({ tag, start }),
      close(tag, _, end) {
        const { start } = open.pop()!
        const isClip = tag === 'MidiClip' || tag === 'AudioClip'
        if (isClip || open.at(-1)?.tag === 'Devices')
          found.push([
            `${tag} at ${start} of ${name}`,
            `<Ableton>${xml.slice(start, end)}</Ableton>`,
            isClip,
          ])
      },
    })
    yield* found
  }
}

for (const kind of ['presets', 'racks', 'sets']) {
  test(`real ${kind}: signatures follow settings, and not ids, view or knobs`, options, () => {
    let count = 0
    for (const [where, xml, isClip] of copiesIn(kind)) {
      const sign = (text: string) => {
        const norm = (isClip ? normalizeClip : normalizeDevice)(text)
        assert.ok(norm, where)
        return { live: norm.live, untracked: norm.untracked }
      }
      const signed = sign(xml)
      const elsewhere = xml.replace(IDS, '$&7').replace(SHOWN, '$&7').replace(KNOB, 'turned')
      assert.deepEqual(sign(elsewhere), signed, where)
      assert.notEqual(sign(xml.replace(SETTING, '$&x')).live, signed.live, where)
      count++
    }
    assert.ok(count >= 3)
  })
}
