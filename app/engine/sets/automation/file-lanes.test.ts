import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { test } from 'node:test'
import { realFiles } from '../../../../test/real-files.ts'
import { KEPT_LANES } from './automation-io.ts'
import type { LaneRecord } from './automation-io.ts'
import { extractLanes, patchLanes } from './file-lanes.ts'
import { parseAls } from './parse-als.ts'
import type { ParsedSet } from './parse-als.ts'
import { mapSet, owners, targetString } from './set-mapping.ts'
import type { SetMapping } from './set-mapping.ts'
import { FIRST, SMALL_SET, liveOfSmallSet } from './small-set.testing.ts'

const { shadow, ids } = liveOfSmallSet()
const small = parseAls(SMALL_SET)
const smallMap = mapSet(small, shadow, ids) as SetMapping

const byOwner = (lanes: LaneRecord[]) => Map.groupBy(lanes, ({ parent }) => parent)
const byName = (lanes: LaneRecord[]) => new Map(lanes.map((l) => [`${l.parent} ${l.target}`, l]))
const lane = (parent: string, target: string, points: number[][], kind = 'float'): LaneRecord =>
  ({ parent, target, kind, points }) as LaneRecord

test('lanes are read under the ids of what Live has at their place; a send by its position', () => {
  assert.deepEqual(extractLanes(small, smallMap), [
    lane('keys', 'mixer:send:retB', [
      [FIRST, 0.5],
      [4, 1, 0.2, 0, 1, 1],
    ]),
    lane('keys', 'mixer:speaker', [[0, 1]], 'bool'),
    lane('master', 'mixer:TimeSignature', [[FIRST, 201]], 'enum'),
    lane('master', 'mixer:Tempo', [
      [FIRST, 120],
      [8, 90],
    ]),
  ])
})

test('a lane that the session has by its path, as version 1.1.1 shared it, keeps that name', () => {
  const map: SetMapping = { ...smallMap, hasLane: (_, target) => target === 'mixer:Speaker' }
  const former = extractLanes(small, map).filter(({ target }) => /speaker/i.test(target))
  assert.deepEqual(former, [lane('keys', 'mixer:Speaker', [[0, 1]], 'bool')])
  assert.deepEqual(patchLanes(SMALL_SET, small, map, byOwner(former)).unresolved, [])
})

test('a path inside a device holds none of the ids that differ between two files', () => {
  assert.deepEqual(
    [20, 21, 22].map((id) => small.tracks[0]!.targets.get(id)?.path),
    [
      'Branches/AudioEffectBranch@1/Devices/MxDeviceAudioEffect@0/ParameterList/MxDFloatParameter#1/Timeable',
      'ReturnBranches/ReturnBranch#0/Volume',
      'Band[1]',
    ],
  )
})

for (const lineBreak of ['\n', '\r\n']) {
  test(`a patch writes the wanted lanes and keeps what it can't name (${JSON.stringify(lineBreak)})`, () => {
    const text = SMALL_SET.replaceAll('\n', lineBreak)
    const missing = lane('keys', 'verb:Decay', [[0, 1]])
    const wanted = [
      lane('keys', 'rack:Band[1]', [[1e-7, 2.5]], 'enum'),
      lane(
        'keys',
        'mixer:speaker',
        [
          [0, 0.5],
          [1, 0.4],
        ],
        'bool',
      ),
      lane('retB', 'mixer:volume', [[0, 0.25, 0.1, 0.2, 0.3, 0.4]]),
    ]
    const patched = patchLanes(text, parseAls(text), smallMap, byOwner([...wanted, missing]))
    assert.deepEqual([patched.changedTracks, patched.unresolved], [3, [missing]])
    assert.deepEqual(new Set(patched.xml.match(/\r?\n/g)), new Set([lineBreak]))
    assert.ok(patched.xml.includes(`\t\t\t\t\t\t<EnumEvent Id="0" Time="0.0000001" Value="3" />`))
    const after = parseAls(patched.xml)
    assert.deepEqual(after.tracks[0]!.envelopes[0], small.tracks[0]!.envelopes[2])
    assert.deepEqual(extractLanes(after, smallMap), [
      lane(
        'keys',
        'mixer:speaker',
        [
          [0, 1],
          [1, 0],
        ],
        'bool',
      ),
      lane('keys', 'rack:Band[1]', [[1e-7, 3]], 'enum'),
      wanted[2],
      // Nobody asked for these two: they are only cleared.
      lane('master', 'mixer:Tempo', [[FIRST, 120]]),
      lane('master', 'mixer:TimeSignature', [[FIRST, 201]], 'enum'),
    ])
  })
}

test('deep nesting overflows no stack', () => {
  const depth = 200_000
  const deep = `${'<A>'.repeat(depth)}<AutomationTarget Id="99" />${'</A>'.repeat(depth)}`
  const set = parseAls(SMALL_SET.replace('<Mixer>', `<Mixer>${deep}`))
  assert.equal(set.tracks[0]!.targets.get(99)?.path.length, 2 * depth - 1)
})

// ---- files that real Lives saved ----

/** Fails for a text that isn't well-formed. */
function countWithPython(xml: string): unknown {
  const program = `import sys, json, xml.etree.ElementTree as T
song = T.fromstring(sys.stdin.buffer.read()).find('LiveSet')
print(json.dumps(sorted(len(e.find('Automation/Events')) for e in song.iter('AutomationEnvelope'))))`
  return JSON.parse(execFileSync('python3', ['-c', program], { input: xml, encoding: 'utf8' }))
}

function mapAll(set: ParsedSet): SetMapping {
  const tracks = set.tracks.map(({ index }) => `track${index}`)
  const returns = set.returns.map(({ index }) => `return${index}`)
  const map: SetMapping = { tracks, returns, main: 'master', devices: new Map() }
  for (const [{ devices }, id] of owners(set, map)) {
    map.devices.set(
      id,
      devices.map(({ index }) => `${id}-${index}`),
    )
  }
  return map
}

const counts = (lanes: LaneRecord[]): number[] =>
  lanes.map(({ points }) => points.length).sort((a, b) => a - b)

for (const { name, xml: read } of realFiles('als')) {
  test(`${name}: lanes are read, and a change touches one envelope list only`, () => {
    const text = read()
    const set = parseAls(text)
    const map = mapAll(set)
    const lanes = extractLanes(set, map)
    assert.deepEqual(counts(lanes), countWithPython(text))
    assert.ok(patchLanes(text, set, map, byOwner(lanes)).xml === text)
    for (const [{ targets }, id] of owners(set, map)) {
      const names = Array.from(targets.values(), (target) => targetString(target, id, map))
      assert.equal(new Set(names).size, targets.size, 'every knob has a name of its own')
      assert.ok(!names.includes(null))
    }
    // Live 9 keeps its events inside each parameter.
    if (!set.main?.envelopesRange) return

    const [first] = lanes as [LaneRecord]
    const removable = lanes.find(({ target }) => !KEPT_LANES.has(target))
    const edits: [owner: string, lanes: LaneRecord[]][] = [
      [first.parent, lanes.with(0, { ...first, points: [...first.points, [99_999, 1]] })],
      [
        'master',
        [
          ...lanes,
          lane('master', 'mixer:pan', [
            [FIRST, 0],
            [4, -0.5],
          ]),
        ],
      ],
    ]
    if (removable) edits.push([removable.parent, lanes.filter((one) => one !== removable)])
    for (const [owner, wanted] of edits) {
      const { xml } = patchLanes(text, set, map, byOwner(wanted))
      assert.deepEqual(countWithPython(xml), counts(wanted))
      assert.deepEqual(byName(extractLanes(parseAls(xml), map)), byName(wanted))
      const { start, end } = owners(set, map).find(([, id]) => id === owner)![0].envelopesRange!
      assert.ok(xml.startsWith(text.slice(0, start)) && xml.endsWith(text.slice(end)))
    }
    if (name.endsWith('12.2-song-with-takes-and-automation.als')) {
      const sends = lanes.map(({ target }) => target).filter((target) => target.includes(':send:'))
      assert.deepEqual(sends, ['mixer:send:return2', 'mixer:send:return2'])
    }
  })
}
