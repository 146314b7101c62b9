import assert from 'node:assert/strict'
import { test } from 'node:test'
import { formatLink, formatShareLink, parseInvite, parseLink, shareSite, siteUrl } from './index.ts'
import { cleanMeta, fromBase64Url } from './invite.ts'

const ROOM = 'amber-chord-417'
const LINK = `https://relay.example/r/${ROOM}#k=Key_1`
const PARTS = { server: 'https://relay.example', room: ROOM, key: 'Key_1' }

test('a session link parses into relay, room and key', () => {
  assert.equal(formatLink('https://relay.example//', ROOM, 'Key_1'), LINK)
  const cases: [string, Partial<typeof PARTS> | null][] = [
    [`  ${LINK}\n`, {}],
    [`HTTPS://User:Word@Relay.Example:443/r/${ROOM}/#a=1&k=Key_1`, {}],
    [
      `http://10.0.0.7:8787/base/r/abc/r/${ROOM}?k=other#k=Key_1`,
      { server: 'http://10.0.0.7:8787/base/r/abc' },
    ],
    [`https://relay.example/r/${ROOM}?k=Key_1`, {}],
    [`https://relay.example/r/${ROOM}`, null],
    [`https://relay.example/r/${ROOM}?k=other#k=`, null],
    [`https://relay.example/r/Amber#k=Key_1`, null],
    ['https://relay.example/r/ab#k=Key_1', null],
    [`https://relay.example/r/${'a'.repeat(65)}#k=Key_1`, null],
    [`https://relay.example/r/${ROOM}/more#k=Key_1`, null],
    [`ftp://relay.example/r/${ROOM}#k=Key_1`, null],
    ['a song', null],
  ]
  for (const [text, parts] of cases) {
    assert.deepEqual(parseLink(text), parts && { ...PARTS, ...parts }, text)
  }
})

test('a link shared through the web site opens the same session, with its names', () => {
  const shared = formatShareLink(LINK, { name: ' Night  Drive ', host: '' }, 'https://site.example')
  assert.match(shared, /^https:\/\/site\.example\/join#l=[\w-]+&n=Night%20Drive$/)
  const session = { kind: 'session', link: PARTS, name: 'Night Drive' }
  assert.deepEqual(parseInvite(shared), session)
  assert.deepEqual(parseInvite(shared.replace('#', '?')), session)
  assert.deepEqual(parseInvite(LINK), { kind: 'session', link: PARTS })

  const encoded = Buffer.from(LINK).toString('base64url')
  for (const form of ['kestrin://join#l=', 'KESTRIN:join/#l=', 'kestrin:///Join/?l=']) {
    assert.deepEqual(parseInvite(form + encoded), { kind: 'session', link: PARTS }, form)
  }
})

test("an account's invite is recognised by its id, and nothing else is an invite", () => {
  assert.deepEqual(parseInvite('kestrin://JOIN/#i=abc&h=Ann'), {
    kind: 'invite',
    id: 'abc',
    host: 'Ann',
  })
  const others = [
    `kestrin://join#i=${'a'.repeat(201)}`,
    'kestrin://join#i=a/b',
    'kestrin://leave#i=abc',
    'https://site.example/joined#i=abc',
    'https://site.example/join',
    // A broken session link isn't ignored.
    'https://site.example/join#l=AAAA&i=abc',
    LINK + 'x'.repeat(4096),
    '',
    null,
  ]
  for (const text of others) assert.equal(parseInvite(text), null, String(text))
})

test('a link survives what mail and chat programs do to it', () => {
  const text = 'https://x.example/r/abc?~~~>>>???'
  const standard = Buffer.from(text).toString('base64')
  assert.match(standard, /[+/].*|=$/)
  assert.equal(fromBase64Url(standard), text)
  assert.equal(fromBase64Url(standard.replaceAll('+', ' ')), text)
  for (const bad of ['', '=', 'a.b', '_w', 'A'.repeat(8193)]) assert.equal(fromBase64Url(bad), null)
})

test('a link is found inside surrounding punctuation', () => {
  const shared = formatShareLink(LINK, {}, 'https://site.example')
  const around = [
    ['', '.'],
    ['“', '”, she said'],
    ['<', '>'],
    ['\u2067', '\u2069'],
    ['', '…'],
    ['\n', '**\n'],
  ]
  for (const [before, after] of around) {
    for (const link of [LINK, shared]) {
      const text = `${before}${link}${after}`
      assert.deepEqual(parseInvite(text), { kind: 'session', link: PARTS }, text)
    }
  }
  // No request could carry it.
  assert.equal(parseLink(`https://relay.example/r/${ROOM}#k=Ключ`), null)
})

test('names in links are cleaned, and cut without breaking a character', () => {
  assert.equal(cleanMeta('\u202eA\t\nB\u0007 '), 'A B')
  assert.equal(cleanMeta('   '), undefined)
  assert.equal(cleanMeta(7), undefined)
  assert.equal(cleanMeta('x'.repeat(300))?.length, 120)
  const cut = 'x'.repeat(119) + '🎹'
  assert.equal(cleanMeta(cut), 'x'.repeat(119))
  assert.doesNotThrow(() => formatShareLink(LINK, { name: cut }))
})

test('the web site is a setting', () => {
  const siteOf = (site: string) => shareSite({ KESTRIN_SITE_URL: site })
  assert.equal(siteOf(' HTTPS://site.example/app// '), 'HTTPS://site.example/app')
  for (const wrong of ['', 'site.example', 'ftp://site.example', 'https:///x', 'https:// x']) {
    assert.equal(siteOf(wrong), null, wrong)
  }
  assert.match(siteUrl({}), /^https:\/\/[^/]+$/)
})
