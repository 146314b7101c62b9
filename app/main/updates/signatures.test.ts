import assert from 'node:assert/strict'
import { test } from 'node:test'
import { canonicalJson } from '@vantoro/core'
import { plainText } from './manifest.ts'
import { maker } from './releases.testing.ts'
import { parseUpdateKeys, verifyManifest } from './signatures.ts'
import { updateSetup } from './update-setup.ts'
import { compareVersions, isVersion } from './versions.ts'

const [ours, theirs] = [maker(), maker()]

test('the 21 refusals come in their order', () => {
  const keys = parseUpdateKeys(`${ours.key}, \n${maker().key}`)
  const good = ours.release('2.0.0', 'win32', { kestrin: { requirePlayer: true } })
  const file = good.files[0]!
  const foreign = theirs.release('2.0.0', 'win32', { kestrin: {} })
  const unknown = `unknown_key signed with key ${theirs.id}, which this app doesn't know`
  const faults: [object, string][] = [
    [{ version: '1.2' }, 'malformed no valid version'],
    [{ files: Array(11).fill(file) }, 'malformed no files'],
    [{ files: [[]] }, "malformed a file entry isn't an object"],
    [{ files: [{ url: 'a..b' }] }, "malformed a file's name isn't a plain file name: a..b"],
    [{ files: [{ url: 'a' }] }, 'malformed a has no valid SHA-512'],
    [{ files: [{ ...file, size: 0 }] }, 'malformed setup.cjs has no valid size'],
    [{ path: 'b' }, "malformed `path` isn't the first file"],
    [{ sha512: 'b' }, "malformed `sha512` isn't the first file's"],
    [{ minimumVersion: '01.0.0' }, "malformed the minimum version isn't valid"],
    [{ minimumVersion: '2.0.1' }, 'malformed the minimum version is newer than the release'],
    [{ kestrinSignature: '' }, "unsigned the manifest isn't signed"],
    [{ kestrinSignature: 'x' }, "malformed the signature isn't valid"],
    [{ kestrinSignature: foreign.kestrinSignature }, unknown],
    [{ ...ours.release('2.0.0', 'darwin') }, 'wrong_system the manifest is for darwin'],
    [{ files: [{ ...file, size: 1 }] }, "bad_signature the signature doesn't match"],
    [{ kestrin: [] }, "malformed `kestrin` isn't an object"],
    [{ kestrin: { requirePlayer: 1 } }, "malformed `kestrin.requirePlayer` isn't true or false"],
    [{ kestrinSignature2: 'x' }, "malformed the second signature isn't valid"],
    [{ kestrinSignature2: foreign.kestrinSignature2 }, unknown],
    [{ kestrin: { n: NaN } }, "malformed `kestrin` isn't plain JSON"],
    [{ kestrin: {} }, "bad_signature the second signature doesn't match"],
  ]
  const outcome = (raw: unknown): unknown => {
    const result = verifyManifest(raw, 'win32', keys)
    return result.ok ? result.policy.requirePlayer : `${result.problem} ${result.detail}`
  }
  // Faults pile up from the last to the first, so each must win over the later ones.
  let manifest: object = good
  for (const [fault, expected] of faults.toReversed()) {
    manifest = { ...manifest, ...fault }
    assert.equal(outcome(manifest), expected)
  }
  assert.equal(outcome([]), 'malformed not a manifest')
  assert.equal(outcome(good), true)
  assert.equal(outcome({ ...good, kestrinSignature2: '' }), false)
})

test('release notes lose their tags in no time, however many never end', () => {
  const notes = '<h1>New</h1>\r\n\r\n\r\n<p title="a < b">Faster.</p> <3\n'
  assert.equal(plainText(notes), 'New\n\nFaster. <3')
  const start = performance.now()
  assert.equal(plainText('<'.repeat(100_000)).length, 4000)
  assert.ok(performance.now() - start < 2000)
})

test('canonical JSON passes the examples of RFC 8785', () => {
  const input = String.raw`{"numbers":[333333333.33333329,1E30,4.50,2e-3,0.000000000000000000000000001],
    "string":"\u20ac$\u000F\u000aA'\u0042\u0022\u005c\\\"\/","literals":[null,true,false]}`
  assert.equal(
    canonicalJson(JSON.parse(input)),
    String.raw`{"literals":[null,true,false],"numbers":[333333333.3333333,1e+30,4.5,0.002,1e-27],"string":"€$\u000f\nA'B\"\\\\\"/"}`,
  )
  const sorted = ['\r', '1', '\u0080', '\u00f6', '\u20ac', '\ud83d\ude00', '\ufb33']
  const shuffled = Object.fromEntries([4, 0, 6, 1, 5, 2, 3].map((i) => [sorted[i], i]))
  assert.deepEqual(
    canonicalJson(shuffled)
      .match(/(?<=:)\d/g)
      ?.join(''),
    '0123456',
  )
  assert.equal(
    canonicalJson({ b: -0, a: [null, undefined], c: undefined }),
    '{"a":[null,null],"b":0}',
  )
})

test('versions rank by semantic versioning', () => {
  const rising = ['-2', '-10', '-alpha', '-alpha.1', '-alpha.beta', '-rc.1', '-rc.1.0', '']
    .map((pre) => `1.2.3${pre}`)
    .concat('1.10.0')
  for (const [i, a] of rising.entries()) {
    for (const [j, b] of rising.entries())
      assert.equal(compareVersions(`${a}+5`, b), Math.sign(i - j))
  }
  assert.deepEqual(['01.2.3', '1.2', '1.2.3-01', `1.2.3-${'a'.repeat(59)}`].filter(isVersion), [])
})

test('a copy says why it does not update itself, and a release build ignores the environment', () => {
  const env = { KESTRIN_UPDATE_URL: 'http://localhost/', KESTRIN_UPDATE_KEYS: ours.key }
  const copy = { packaged: true, platform: 'win32', resourcesPath: '/nowhere', env } as const
  const cases: [object, object | null, RegExp][] = [
    [{ platform: 'linux' }, null, /on Windows and macOS/],
    [{ packaged: false }, null, /development build/],
    [{}, {}, /no update feed/],
    [{}, { updateUrl: 'http://localhost', updateKeys: ours.key }, /isn't an https address/],
    [{}, { updateUrl: 'https://a', updateKeys: `${ours.key}A` }, /aren't valid/],
    [{}, { updateUrl: 'https://a', updateKeys: ', ,' }, /no update keys/],
    [{}, null, /wasn't installed with its installer/],
  ]
  for (const [differs, build, detail] of cases) {
    const setup = updateSetup({ ...copy, ...differs }, build)
    assert.match(setup.ok ? '' : setup.detail, detail)
  }
})
