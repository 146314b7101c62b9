import assert from 'node:assert/strict'
import { test } from 'node:test'
import { gzipSync } from 'node:zlib'
import { attr, attrNumber, escapeXml, fmtNumber, readSharedXml, scanXml } from './index.ts'

function scanned(text: string): unknown[][] {
  const calls: unknown[][] = []
  scanXml(text, { open: (...args) => calls.push(args), close: (...args) => calls.push(args) })
  return calls
}

test('tags are reported with their positions, everything else is skipped', () => {
  assert.deepEqual(scanned(`<a x="1>'" y='"'>t<b/></ a >rest`), [
    ['a', ` x="1>'" y='"'`, 0, 17, false],
    ['b', '', 18, 22, true],
    ['b', 22, 22],
    ['a', 22, 28],
  ])
  assert.deepEqual(scanned('<?xml <a> ?><!DOCTYPE a><!-- > <a> --><![CDATA[ > <a> ]]>'), [])
})

test('a tag or section without an end fails the scan', () => {
  for (const [text, message] of [
    ['<a><b x="1>', 'unterminated tag at 3'],
    ['<a><', 'unterminated tag at 3'],
    ['<a></a', 'unterminated closing tag at 3'],
    [' <!-- >', "unterminated '-->' section at 1"],
  ] as const)
    assert.throws(() => scanned(text), { message })
})

test('attributes are found by their whole name and unescaped once', () => {
  assert.equal(attr(` LomId="1" Id = '&amp;lt;&#x41;&#66;&x;'`, 'Id'), '&lt;AB&x;')
  assert.equal(attr(' LomId="1"', 'Id'), null)
  assert.equal(attr(`V="${escapeXml(`<&">'`)}"`, 'V'), `<&">'`)
  const numbers = ['-2.5', '', 'x', 'Infinity'].map((text) => attrNumber(`V="${text}"`, 'V'))
  assert.deepEqual(numbers, [-2.5, null, null, null])
})

test('numbers are written without an exponent', () => {
  assert.deepEqual([100, -0, 0.25, 1e-7, 1e-21, 1e21].map(fmtNumber), [
    '100',
    '0',
    '0.25',
    '0.0000001',
    '0',
    '1000000000000000000000',
  ])
  assert.throws(() => fmtNumber(NaN), /cannot write a non-finite number/)
})

test('what comes from another computer is unzipped up to a limit, and read only if Live may have written it', () => {
  const text = `<?xml version="1.0" encoding="UTF-8"?>\r\n<Ableton Creator="é">\n\t<Name Value='a"b' />\n\t<Buffer>\n0A\n</Buffer>\n</Ableton>\n`
  assert.equal(readSharedXml(gzipSync(text)), text)
  const zipped = gzipSync(`<A>${'0'.repeat(2 ** 20)}</A>`)
  assert.throws(() => readSharedXml(zipped, 2 ** 20), {
    name: 'UnzipsTooLarge',
    message: 'it unzips to more than 1 MB, the most Vantoro can read',
  })
  assert.throws(() => readSharedXml(zipped.subarray(0, 100)), /unexpected end of file/)
  const others = [
    ['<Buffer>', '<Buffer a="/>">'],
    ['<Buffer>', "<Buffer a='>'>"],
    ['<Buffer>', '<Buffer >'],
    ['<Buffer>', "<Buffer a='1'>"],
    ['<Buffer>', '<Buffer a ="1">'],
    ['<Buffer>', '<Buffer\ta="1">'],
    ['<Buffer>', '<a:Buffer>'],
    ['<Buffer>', '<Buffer><A />'],
    ['<Buffer>', '<A><Buffer>'],
    ['<Buffer>', '<Buffer'],
    ['</Buffer>', '</Buffer >'],
    ['</Buffer>', '</Buffers>'],
    ['</Buffer>', ''],
    ['</Buffer>', '</Buffer></Buffer>'],
    ['0A', '<!-- -->0A'],
    ['0A', '<![CDATA[0A]]>'],
    ['<Ableton', '<!DOCTYPE Ableton [<!ENTITY state "0A">]><Ableton'],
    ['UTF-8', 'UTF-7'],
    ['<?xml', '\ufeff<?xml'],
    ['</Ableton>', `${'<A>'.repeat(300)}${'</A>'.repeat(300)}</Ableton>`],
  ] as const
  for (const [from, to] of others)
    assert.throws(() => readSharedXml(Buffer.from(text.replace(from, to))), /as Live writes it/, to)
  assert.throws(() => readSharedXml(Buffer.from(text, 'utf16le')), /as Live writes it/)
})
