// The structured values, validated through the keys that hold them.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseMaxMap, routingTarget, storePlaceOk, validateProps } from './index.ts'
import { checkPresetFiles } from './file-refs.ts'
import type { NodeType } from './index.ts'

/**
 * The error is the bare text; judge puts the type and key in front.
 */
type Case = [value: unknown, error: string | null]

/**
 * 64 lower-case hex digits, the length of a SHA-256 hash.
 */
const HASH = 'ab'.repeat(32)
/**
 * The size of 0 also shows that an empty file can be referred to.
 */
const FILE = { sha256: HASH, name: 'kick.wav', size: 0 }
/**
 * Pairs one expected result with many values, to be spread among the rows of a table.
 */
const each = (error: string | null, ...values: unknown[]): Case[] =>
  values.map((value) => [value, error])
const list = (...members: unknown[]) => members
/**
 * The index goes to make, so that long lists can keep rising and be refused for their length
 * alone.
 */
const many = (count: number, make: (i: number) => unknown) =>
  Array.from({ length: count }, (_, i) => make(i))

/**
 * Registers one test for a whole table. Validation goes through validateProps without a mode, so a
 * key can be judged alone: required keys are not asked for and immutable ones are not refused.
 */
function judge(type: NodeType, key: string, cases: Case[]): void {
  test(`${type} ${key}`, () => {
    for (const [value, error] of cases) {
      // JSON.stringify gives undefined for some values, hence the optional call. The cut keeps a
      // failure readable when the value has millions of characters.
      const shown = JSON.stringify(value)?.slice(0, 100)
      // A null error stays null through the &&, which is what validateProps returns for a good
      // value.
      assert.equal(
        validateProps(type, { [key]: value }),
        error && `${type}.${key}: ${error}`,
        shown,
      )
    }
  })
}

// A beat may be negative, as in the first row, but a second may not. Both must rise strictly:
// staying equal in either one is refused. A single marker gets the same text as a value that is no
// list, so two is the least.
judge('clip', 'warps', [
  [list([-1, 0], [4, 2]), null],
  [{}, "must list warp markers and the sample's end"],
  [[[0, 0]], "must list warp markers and the sample's end"],
  [many(50_001, (i) => [i, i]), 'too many warp markers'],
  [list([0, 0], [1, 1, 1]), 'each warp marker must be [beat, second]'],
  [list([0, 0], [1, '1']), 'warp marker positions must be finite numbers'],
  [list([0, -1], [1, 1]), "a warp marker can't be before the sample"],
  [list([0, 0], [0, 1]), 'warp markers must rise in beats and seconds'],
  [list([0, 1], [1, 1]), 'warp markers must rise in beats and seconds'],
])

// A curve needs the length of its own side: inCurve alone is refused even with zeros. xfadeIn has
// one valid value, true, and its absence stands for the other state.
judge('clip', 'fades', [
  [{}, null],
  [{ in: 1, inCurve: [-1, 0.9], out: 0, xfadeIn: true }, null],
  [[], 'must be an object or null'],
  [{ xfadeIn: false, middle: 1 }, "unknown key 'middle'"],
  [{ xfadeIn: false }, 'xfadeIn must be true (leave it out for no crossfade)'],
  [{ inCurve: [0, 0] }, 'a default fade has no curve (inCurve without in)'],
  [{ out: -1 }, 'out must be a length in beats'],
  [{ out: 1, outCurve: [0] }, 'outCurve must be [skew, slope]'],
  [{ out: 1, outCurve: [0, null] }, 'outCurve must be two numbers'],
  [{ in: 1, inCurve: [1, 0.95] }, 'inCurve is out of range'],
])

// Equal times pass, as the two transients at 0 show; only a step back is refused. The long list
// rises to 16,384, still below 86,400, so its count is the sole fault.
judge('clip', 'onsets', [
  [list([0, 1, 0], [0, 0.5, 1], [86_400, 1, 0]), null],
  ['', 'must list transients'],
  [many(16_385, (i) => [i, 1, 0]), 'too many transients'],
  [[[0, 1]], 'each transient must be [time, energy, volatile]'],
  [[[0, null, 0]], "a transient's time and energy must be finite numbers"],
  [[[86_400.5, 1, 0]], "a transient's time must be within the sample"],
  [list([2, 1, 0], [1, 1, 0]), 'transients must be in order of time'],
  [[[0, 1, true]], "a transient's volatile must be 0 or 1"],
])

/**
 * A valid event in which only the offset varies: value 0, then the points (0, 0) and (1, 1).
 */
const event = (offset: number) => [offset, 0, 0, 0, 1, 1]
// Controllers are object keys and so arrive as strings: 74 is read as '74'. The lowest 32-bit
// integer passes, while 2147483648, one above the highest, does not. '01' fails because a number
// has one spelling here. Events may share an offset but not go back.
judge('note', 'expr', [
  [{ '-1': [event(0), event(0)], 74: [event(1)] }, null],
  [{ '-2147483648': [event(0)] }, null],
  [[], 'must map controllers to their events'],
  [{}, 'a note without expression has null'],
  [
    Object.fromEntries(many(17, (i) => [`${i}`, [event(0)]]) as [string, unknown][]),
    'too many controllers',
  ],
  [{ '01': [event(0)] }, 'a controller must be a whole number'],
  [{ 2147483648: [event(0)] }, 'a controller must be a whole number'],
  [{ 1: [] }, 'a controller must have a list of events'],
  [{ 1: many(4097, () => event(0)) }, 'too many events'],
  [{ 1: [[0, 0]] }, 'each event must be [offset, value, c1x, c1y, c2x, c2y]'],
  [{ 1: [[0, 0, 0, 0, 0, null]] }, "an event's numbers must be finite"],
  [{ 1: [event(-1)] }, "an event's offset must be within the note"],
  [{ 1: [event(2), event(1)] }, 'events must be in order of offset'],
])

/**
 * A valid tuning; the rows below replace or add members to bring out one message each.
 */
const tuning = {
  name: 'Just',
  octave: 1200,
  cents: [0, 111.7],
  ref: [3, 9, 440],
  range: [-2, 0, 8, 7],
}
// The row with a blank name and a color has two faults and expects the name's text, which pins the
// order of the checks in checkTuning. The octave rows stand exactly on the two excluded ends, 0
// and 1,000,000.
judge('song', 'tuning', [
  [{ ...tuning, file: null }, null],
  [{ ...tuning, file: '! just.scl' }, null],
  ['Just', 'must be a tuning system'],
  [{ ...tuning, name: ' ', color: 1 }, 'a tuning has a name'],
  [{ ...tuning, octave: 0 }, "a tuning's pseudo-octave is a positive number of cents"],
  [{ ...tuning, octave: 1_000_000 }, "a tuning's pseudo-octave is a positive number of cents"],
  [{ ...tuning, cents: [] }, 'a tuning has its note tunings (numbers of cents)'],
  [{ ...tuning, cents: [1] }, "a tuning's first note tuning is 0"],
  [{ ...tuning, ref: [3, 9.5, 440] }, "a tuning's reference pitch is [octave, index, frequency]"],
  [{ ...tuning, ref: [3, 9, 0] }, "a tuning's reference pitch is [octave, index, frequency]"],
  [{ ...tuning, range: [0, 0, 8] }, "a tuning's range is [octave, index, octave, index]"],
  [{ ...tuning, file: 5 }, "a tuning's file is its text"],
  [{ ...tuning, color: 1 }, "a tuning has no 'color'"],
])

judge('song', 'setName', [
  ['Night drive', null],
  ['  ', 'an empty name'],
  ['AC/DC', 'a control character, a slash or a backslash'],
  ['a\\b', 'a control character, a slash or a backslash'],
  ['a\u007fb', 'a control character, a slash or a backslash'],
  ['a\u0000b', 'a control character, a slash or a backslash'],
])

// Each member of the first chord stands on one end of its range, so the ends count as inside. The
// last value is 8191 letters and two quotes, 8193 bytes against a limit of 8192: the size is
// tested before checkChordList could object that it is no array.
judge('song', 'nt:stacks.chords', [
  [[[11, -2, 127, 2, 15, 16, -8]], null],
  ['', 'the chord list is an array'],
  [many(65, () => [0, 0, 0, 0, 0, 0, 0]), 'at most 64 chords'],
  [[[0, 0, 0]], 'each chord is 7 numbers'],
  [[[0, 0, 0, null, 0, 0, 0]], "a chord's members are numbers"],
  [[[0, 9, 0, 0, 0, 0, 0]], 'a chord member is out of range (-2..8)'],
  ['x'.repeat(8191), 'value too large'],
])

// 1,576,801 is one above BEATS_MAX. In the last row start and end are both 0, so a loop of no
// length is refused too.
judge('envelope', 'loop', [
  [[0, 4, 0, 0, 1, 0, 0, 0], null],
  [[0, 4], "an envelope's loop is 8 numbers"],
  [[0, 4, 1_576_801, 0, 0, 0, 0, 0], "the envelope loop's startRelative is not a time"],
  [[0, 4, 0, 0, 2, 0, 0, 0], "the envelope loop's loopOn is 0 or 1"],
  [[0, 0, 0, 0, 1, 0, 0, 0], "an envelope's loop ends after it starts"],
])

// A point may have two members or six, and both forms may stand in one list.
judge('lane', 'points', [
  [list([0, 1], [1, 0.5, 0, 0, 1, 1]), null],
  [list([1, 0], [0, 1]), 'points must be sorted by time'],
])

/**
 * min equals max, so every row built from it also relies on a range of one value being valid.
 */
const param = { n: 'Freq', min: 1, max: 1, unit: 'Hz' }
// The range needs both ends, finite and in order: a missing max, an infinite one and a min of 2
// over a max of 1 share one text.
judge('device', 'params', [
  [[param], null],
  [{}, 'params must be an array'],
  [many(16_385, () => param), 'too many params'],
  [[[]], 'param must be an object'],
  [[{ ...param, n: 'x'.repeat(257) }], 'param name invalid'],
  [[{ ...param, min: 2 }], 'param range invalid'],
  [[{ ...param, max: Infinity }], 'param range invalid'],
  [[{ n: 'Freq', min: 0 }], 'param range invalid'],
])

// An empty string is an empty list. The longest good value has 200 ids of ten digits and 199
// spaces, 2199 characters. Two spaces in a row leave an empty id between them, which is refused.
judge('device', 'x:configure', [
  ['', null],
  ['12 -3 0', null],
  [many(200, () => '2147483647').join(' '), null],
  [many(201, () => '1').join(' '), 'at most 200 ids'],
  [5, 'the Configure list is a string of ids'],
  ['12  -3', 'each id is a whole number'],
  ['012', 'each id is a whole number'],
])

// The limit counts the JSON quotes: 198 letters make 200 bytes and pass, one more does not. Null
// is refused by validateValue before size or content is looked at.
judge('device', 'x:voices', [
  [true, null],
  ['x'.repeat(198), null],
  ['x'.repeat(199), 'value too large'],
  [[1], 'must be a number or an on/off'],
  [null, 'null not allowed'],
])

// The target may be empty, but the bar must be there, and only once. The row with a line break
// guards against a pattern whose end would match before it.
judge('device', 'mx:Dial', [
  ['0|', null],
  ['5|o:abcd1234', null],
  ['6|abcd1234', 'must be <kind>|<target>'],
  ['1|a|b', 'must be <kind>|<target>'],
  ['1|a\n', 'must be <kind>|<target>'],
  [`1|${'x'.repeat(301)}`, 'must be <kind>|<target>'],
])

// An operation's type is not judged here: 5 passes. The longest text has 2,097,148 letters, two
// quotes and two brackets, 2,097,152 bytes in all; it then fails for its content, which shows that
// the size was accepted.
judge('conflict', 'mine', [
  [[{ op: 'create', id: 'abcd', type: 5 }], null],
  [{}, 'must be a list of operations'],
  [many(5001, () => 0), 'too many operations'],
  [[[]], 'operation expected'],
  [[{ op: 'rename', id: 'abcd' }], 'unknown operation'],
  [[{ op: 'create' }], 'operation id invalid'],
  // With the quotes, exactly as long as allowed; then one more.
  [['x'.repeat(2_097_148)], 'operation expected'],
  [['x'.repeat(2_097_149)], 'value too large'],
])

judge('conflict', 'keys', [
  [['@move', 'x'.repeat(128)], null],
  [many(4097, () => 'a'), 'must be a list of property names'],
  [['x'.repeat(129)], 'property name invalid'],
])

// A bare id is not taken as a list of one. The count is tested before the ids.
judge('track', 'noStop', [
  [['scene1'], null],
  ['scene1', 'must be a list of scenes'],
  [many(4097, () => 'scene1'), 'too many scenes'],
  [['abc'], "not a scene's ID"],
])

// 't:' and 't:a.bcd' fail the pattern, while 't:ab' matches it and is refused by isValidId, hence
// the other text. The number after 'none:' runs from 1 to 99 without a leading zero.
judge('return', 'outType', [
  ...each(null, 't:abcd', 'group', 'main', 'resampling', 'none', 'none:1', 'none:99', 'ext'),
  ...each('not a routing', 'none:0', 'none:100', 'none:01', 'Main', 't:', 't:a.bcd', 5),
  ['t:ab', "not a track's ID"],
])

// Further members such as tempo are allowed beside the three of a file reference. The hash must be
// lower case and complete.
judge('groove', 'file', [
  [{ ...FILE, tempo: 120 }, null],
  ...each(
    'invalid file reference',
    [FILE],
    { ...FILE, sha256: HASH.toUpperCase() },
    { ...FILE, sha256: HASH.slice(1) },
    { ...FILE, name: '' },
    { ...FILE, name: 'x'.repeat(256) },
    { ...FILE, size: 1.5 },
    { ...FILE, size: -1 },
  ),
])

// One bad entry refuses the whole list.
judge('device', 'presetFiles', [
  [[FILE], null],
  [FILE, 'presetFiles must be an array'],
  [[FILE, {}], 'invalid file reference'],
])

/**
 * bytes is the highest whole number before doubles lose exactness; a row below adds one and
 * expects a refusal.
 */
const library = { name: 'Drums', files: 3, bytes: 2 ** 53 - 1, fp: 'a_B-9' }
const summary = { v: 1, state: HASH, libs: [library], dllsMissing: [], silent: false }
/**
 * Takes silent out, to leave a summary that lacks just this member.
 */
const { silent: _silent, ...unheard } = summary
// Unknown members pass, as more does in the second row. Optional ones may be left out but not be
// null, as sig shows, while leaving out silent is a fault.
judge('device', 'pcontent', [
  [summary, null],
  [{ ...summary, windows: ['Trial'], version: '1.2', m: FILE, more: 1 }, null],
  [[], 'pcontent must be an object'],
  [{ ...summary, v: 2 }, 'pcontent.v must be 1'],
  [{ ...summary, state: 'ab' }, 'pcontent.state invalid'],
  [{ ...summary, sig: null }, 'pcontent.sig invalid'],
  [{ ...summary, by: '' }, 'pcontent.by invalid'],
  [{ ...summary, name: 'x'.repeat(65) }, 'pcontent.name invalid'],
  [{ ...summary, libs: many(65, () => library) }, 'pcontent.libs invalid'],
  [{ ...summary, libs: [{ ...library, fp: 'a.b' }] }, 'pcontent.libs invalid'],
  [{ ...summary, libs: [{ ...library, bytes: 2 ** 53 }] }, 'pcontent.libs invalid'],
  [{ ...summary, libs: [{ ...library, absent: null }] }, 'pcontent.libs invalid'],
  [{ ...summary, dllsMissing: [''] }, 'pcontent.dllsMissing invalid'],
  [unheard, 'pcontent.silent invalid'],
  [{ ...summary, windows: many(33, () => 'Trial') }, 'pcontent.windows invalid'],
  [{ ...summary, version: 5 }, 'pcontent.version invalid'],
  [{ ...summary, m: {} }, 'pcontent.m invalid'],
])

const shared = { name: 'Kit', dir: 'Samples\\Kit', files: 1, bytes: 5, list: FILE }
const share = { v: 1, by: 'peer1', drive: 'C', libs: [shared] }
// Null is a valid value here, but an empty list of libs is not. The version is compared without
// conversion, so '1' fails. A dir that climbs out with '..' is refused.
judge('device', 'pshare', [
  [share, null],
  [null, null],
  ['', 'pshare must be an object'],
  [{ ...share, v: '1' }, 'pshare.v must be 1'],
  [{ ...share, name: null }, 'pshare.name invalid'],
  [{ ...share, drive: 'c' }, 'pshare.drive invalid'],
  [{ ...share, libs: [] }, 'pshare.libs invalid'],
  [{ ...share, libs: [{ ...shared, dir: '../Kit' }] }, 'pshare.libs invalid'],
  [{ ...share, libs: [{ ...shared, list: undefined }] }, 'pshare.libs invalid'],
])

// Called directly, so the text comes without the type and key in front.
test('preset files are at most 512', () => {
  assert.equal(checkPresetFiles(many(512, () => FILE)), null)
  assert.equal(checkPresetFiles(many(513, () => FILE)), 'too many preset files')
})

test('a path is stored only when every system can hold it and it stays inside', () => {
  // 'com10' and 'nul-and-void' only resemble the device names that Windows reserves, and 255
  // characters is the longest part that passes.
  const good = ['console', 'com10', 'a/b', 'a\\b', '.hidden', 'nul-and-void', 'x'.repeat(255)]
  // Split at spaces, so paths that contain a space or tab have to stand in the loop below instead.
  const bad =
    '/a a/ a//b . a/../b C:\\a C: con a/Con.txt com1.wav lpt9 a. a? a* a|b <a a> "a"'.split(' ')
  // 341 times three characters and two more: 1025, made of short parts, so only the total length
  // can be at fault.
  const long = 'ab/'.repeat(341) + 'cd'
  for (const path of good) assert.ok(storePlaceOk(path), path)
  for (const path of [...bad, '', 'a ', 'a\tb', 'x'.repeat(256), long, 5]) {
    assert.ok(!storePlaceOk(path), String(path))
  }
  // The same path passes under a higher limit, which proves that its length was the reason above.
  assert.ok(storePlaceOk(long, 2048))
})

// Everything after the bar is the target, colon included, and it may be empty.
test('Max maps and routings are read as they are checked', () => {
  assert.deepEqual(parseMaxMap('3|abcd1234:7'), { kind: 3, target: 'abcd1234:7' })
  assert.deepEqual(parseMaxMap('0|'), { kind: 0, target: '' })
  assert.equal(parseMaxMap(3), null)
  assert.equal(routingTarget('t:abcd'), 'abcd')
  // routingTarget gives null both for routings that name no track, such as 'main', and for an id
  // that isValidId refuses.
  for (const value of ['t:ab', 'abcd', 'main', null]) assert.equal(routingTarget(value), null)
})
