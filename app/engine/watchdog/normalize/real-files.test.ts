// Every device and clip of the files that real Lives saved.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { realFiles, withReal } from '../../../../test/real-files.ts'
import { scanXml } from '../../live/index.ts'
import { normalizeDevice } from './device.ts'
import { normalizeClip } from './clip.ts'

const IDS = / Id="\d+|<(?:\w*LomId|LomIdView|PointeeId|GrooveId) Value="-?\d+/g
const SHOWN =
  /<(?:Is(?:Expanded|Folded|Selected)|BreakoutIsExpanded|LastSelected\w+|\w*ScrollPos\w*|\w+RelativePosition|WinPos[XY]|NoteEditorFold\w+|(?:Left|Right|Anchor|Other)Time|Selected(?:Band|Page)|CurrentOverlay) Value="/g
const KNOB = /(?<=<On>\s*(?:<LomId [^>]*>\s*)?<Manual Value=")\w+/
const SETTING = /<(?:Annotation|Name) Value="/g

type Type = 'als' | 'adg' | 'adv'

function* copiesIn(type: Type): Generator<[where: string, xml: string, isClip: boolean]> {
  for (const { name, xml: read } of realFiles(type)) {
    const xml = read()
    if (type !== 'als') {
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

for (const type of ['adv', 'adg', 'als'] as const) {
  const title = `real .${type}: signatures follow settings, and not ids, view or knobs`
  test(title, withReal(type), () => {
    for (const [where, xml, isClip] of copiesIn(type)) {
      const sign = (text: string) => {
        const norm = (isClip ? normalizeClip : normalizeDevice)(text)
        assert.ok(norm, where)
        return { live: norm.live, untracked: norm.untracked }
      }
      const signed = sign(xml)
      const elsewhere = xml.replace(IDS, '$&7').replace(SHOWN, '$&7').replace(KNOB, 'turned')
      assert.deepEqual(sign(elsewhere), signed, where)
      assert.notEqual(sign(xml.replace(SETTING, '$&x')).live, signed.live, where)
    }
  })
}
