/*
 * Follows a content check from the program's printed text to the verdict a person sees. Most
 * manifests are built as plain objects, printed as JSON and read back by the real parser, then
 * reduced by `contentOf`, so a change in any of these steps shows up here. Summaries and shared
 * file lists are then made from the reduced results and compared as if on another computer. The
 * tests share only constants and pure helpers, so they can run in any order.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { checkContentSummary } from '@vantoro/core'
import { contentOf } from './content-of.ts'
import { conclusive, needsNothing } from './manifest.ts'
import type { ContentManifest, ContentResult } from './manifest.ts'
import { parseContentManifest } from './parse-manifest.ts'
import { scrub } from './scrub.ts'
import { filesOfShared, sharedManifest, summaryOf } from './summary.ts'
import { compareContent, libraryLetters } from './verdict.ts'

/**
 * Has the length of a SHA-256 in hex. No state is hashed in these tests.
 */
const SHA = 'a'.repeat(64)

/**
 * The lines around the JSON stand for other output, which the parser has to skip. `fields` is
 * spread last and can override the defaults. A string from the parser is its complaint, so a badly
 * built manifest fails at once.
 */
function manifest(fields: object): ContentManifest {
  const read = parseContentManifest(
    `log\n${JSON.stringify({ v: 1, loaded: true, stateTaken: true, ...fields })}\nbye`,
  )
  if (typeof read === 'string') throw new Error(read)
  return read
}
/**
 * Cuts the drive off for the name: "D:\Kit" is called "Kit".
 */
const library = (root: string, more?: object): object => ({ name: root.slice(3), root, ...more })
/**
 * Size and fingerprint are the same by default, so two files differ only by path unless a test
 * passes another `fp`.
 */
const file = (path: string, lib = 0, fp = 'f'): object => ({ path, size: 1, fp, lib })
const result = (fields: object): ContentResult => contentOf(manifest(fields))
const summary = (of: ContentResult, user = 'ann') => summaryOf(of, SHA, {}, null, null, user)

test('what is malformed in a manifest is dropped, and the rest is read', () => {
  // In turn: no opening brace before a closing one, braces around something that isn't JSON, and
  // JSON with another `v`.
  assert.deepEqual(['} {', '{a}', '{"v":2}'].map(parseContentManifest), [
    'the program said no manifest',
    "the program's manifest isn't JSON",
    "the program's manifest is of another kind",
  ])
  // Just the third library has a root, so it moves from index 2 to 0. The file that pointed at 2
  // must follow it, and the file that pointed at the dropped index 0 must lose its library rather
  // than join the wrong one.
  const read = manifest({
    plugin: 7,
    libraries: [{ name: 'no root' }, null, library('D:\\A', { files: -1 })],
    files: [file('x', 0), file('y', 2), { path: 'no size' }, 5, file('')],
    dlls: { missing: ['C:\\x\\SYMSRV.dll', 'a.dll', 'a.dll', 3] },
    refused: [{ path: 'no sandbox' }],
    sound: { bands: [1, 'x'], peakDb: -3 },
  })
  assert.deepEqual(read.files, [{ path: 'x', size: 1, fp: 'f' }, file('y', 0)])
  assert.deepEqual(
    [read.libraries.length, read.dlls.missing, read.refused, read.sound],
    [1, ['a.dll'], undefined, { silent: false, peakDb: -3 }],
  )
  // The entries are null once printed, so only the length of the list differs. At 4096 the result
  // may no longer claim that nothing is needed.
  assert.deepEqual(
    [4095, 4096].map((length) => needsNothing(result({ refused: Array.from({ length }) }))),
    [true, false],
  )
  assert.ok(!conclusive(result({ settled: false })))
})

test("the plug-in's own files, personal folders and searches are no need of the state", () => {
  const notThere = (path: string, lib?: number): object => ({ path, lib, status: '0xc000003a' })
  // Each library stands for one rule. Kit is needed, with one file in two spellings. Own has only
  // files of the base run and the vendor, Mine is personal, Looked was a folder look, and Searched
  // shares its missed "Data\x.bin" with another root. Private is personal too, but was refused.
  const run = manifest({
    plugin: { module: 'C:\\Programs\\a.dll' },
    sandbox: 'on',
    libraries: [
      library('D:\\Kit'),
      library('D:\\Own'),
      library('D:\\Mine', { userData: true }),
      library('D:\\Looked'),
      library('D:\\Searched'),
      library('D:\\Private', { userData: true, by: 'folder' }),
    ],
    files: [
      file('D:\\Kit\\Drums\\Kick.wav'),
      file('d:/kit/drums/kick.wav'),
      file('D:\\Own\\base', 1),
      file('D:\\Own\\vendor', 1),
      file('D:\\Mine\\a', 2),
    ],
    absent: [
      { path: 'D:\\Kit\\Snare.wav', lib: 0 },
      { path: 'D:\\Mine\\b.wav', lib: 2 },
      { path: 'D:\\Looked\\Presets', how: 'look', lib: 3 },
      notThere('D:\\Searched\\Data\\x.bin', 4),
      notThere('E:\\Data\\x.bin'),
      { path: 'D:\\Private\\c.wav', lib: 5, refused: true },
    ],
    refused: [
      { path: 'C:\\Programs\\user32.DLL', how: 'look' },
      { path: 'C:\\Programs\\Data\\x.bin' },
      { path: 'F:\\Data\\x.bin' },
      { path: 'F:\\Loops', how: 'list', dir: true },
    ],
    windows: [
      { title: ' HELLO' },
      { title: 'b', phase: 'base' },
      { title: '', texts: ['&Locate  files', 'OK', 'R & B', '&Cancel'] },
    ],
  })
  // Written in another case than in the run, as is the window title, so both must be matched
  // without regard to case.
  const base = manifest({ files: [file('d:\\own\\BASE')], windows: [{ title: 'Hello' }] })
  // Knows Kit alone, so Private shows the fallback to the manifest's own name.
  const named = (root: string) =>
    root === 'D:\\Kit' ? { name: 'Studio Kit', vendor: 'Acme' } : undefined
  const reduced = contentOf(
    run,
    base,
    named,
    undefined,
    (path) => path.endsWith('vendor'),
    (folder) => folder.startsWith('C:\\Programs'),
  )

  assert.deepEqual(
    reduced.libs.map(({ name, entries, missing, files }) => [
      name,
      entries.map(({ rel }) => rel),
      missing,
      files,
    ]),
    [
      ['Studio Kit', ['drums/kick.wav'], ['snare.wav'], 2],
      ['Private', [], ['c.wav'], 1],
    ],
  )
  // Mine is left out as personal, Private because its path was refused.
  assert.ok(!reduced.absentPaths.some((path) => /Mine|Private/.test(path)))
  // Both refusals under "C:\Programs" are gone. Private comes last, as it is taken from the absent
  // list, and gets its "folder" from the library's `by`.
  assert.deepEqual(
    reduced.refused.map(({ folder, by }) => [folder, by]),
    [
      ['F:\\Data', 'refused'],
      ['F:\\Loops', 'refused'],
      ['D:\\Private', 'folder'],
    ],
  )
  // The first window is usual and the second belongs to the base phase. The third loses its
  // buttons, its shortcut mark and the double space.
  assert.deepEqual(reduced.windows, [{ title: 'a window', text: 'Locate files R & B' }])
})

test('paths and the user name are scrubbed, and other words stay', () => {
  // A path shrinks to its file name, or to "…" when it ends in a slash. The user name goes only as
  // a whole word, also next to a letter like "é", and a name of one letter is left alone. The dot
  // in "a.b" must not match any character.
  const cases = [
    ['Cannot open "C:\\Users\\ed\\My Kit\\kick.wav" now', 'ed', 'Cannot open "kick.wav" now'],
    ['\\\\server\\share\\a.nki is gone', 'ed', 'a.nki is gone'],
    ['No /Users/ed/Music/ here', 'ed', 'No … here'],
    ['see ~/Music/a.wav', '', 'see a.wav'],
    ['and/usr/x', 'ed', 'and/usr/x'],
    ["File needed: ed's kit, ed2, Zoéed", 'ed', "File needed: …'s kit, ed2, Zoéed"],
    ['a b', 'a', 'a b'],
    ['a.b axb', 'a.b', '… axb'],
  ] as const
  for (const [text, user, expected] of cases) assert.equal(scrub(text, user), expected)
})

test('a summary is valid whatever was found, and nothing shared names the user', () => {
  // More libraries than a summary holds, with names, vendors and a version that are far too long.
  const roots = Array.from({ length: 70 }, (_, index) => `D:\\${index}${'x'.repeat(240)}`)
  const found = result({
    plugin: { version: 'v'.repeat(200) },
    libraries: roots.map((root) => library(root, { vendor: 'y'.repeat(200) })),
    files: roots.map((root, index) => file(`${root}\\a`, index)),
    windows: [
      { title: 'w'.repeat(300) },
      { title: 'File needed', texts: ['C:\\Users\\ed\\a.wav'] },
    ],
  })
  const own = summary(found, 'ed')
  assert.deepEqual([checkContentSummary(own), own.libs.length], [null, 64])
  // The summary lists 64 of the 70 libraries and was scrubbed for another user, yet the result it
  // came from must still match it.
  assert.equal(compareContent(found, null, own, null, false, 'ben').status, 'same')

  // A missing DLL given with its full path would name the user as well.
  const lacking = { ...found, dllsMissing: ['C:\\Users\\ed\\x.dll'] }
  assert.doesNotMatch(
    JSON.stringify([summary(lacking, 'ed'), sharedManifest(lacking, SHA, 'ed')]),
    /Users|\bed\b/,
  )
})

test('the verdict weighs libraries, waiting, windows and silence in this order', () => {
  // The file stays in place while the root moves: it is "kit/a.wav" under "D:\Libs" and "a.wav"
  // under "D:\Libs\Kit". The fingerprints then differ though the file is the same.
  const kit = (root: string, fp: string, more?: object): ContentResult =>
    result({
      libraries: [{ name: 'Kit', root }],
      files: [file('D:\\Libs\\Kit\\a.wav', 0, fp)],
      ...more,
    })
  const author = kit('D:\\Libs\\Kit', 'f')
  // Passed through JSON, as the lists would arrive from the author.
  const lists = filesOfShared(JSON.stringify(sharedManifest(author, SHA, '')))
  const none = result({
    libraries: [library('D:\\Kit')],
    absent: [{ path: 'D:\\Kit\\a.wav', lib: 0 }],
  })
  // The first case is "same" because "a.wav" is found as an ending of "kit/a.wav". Without lists
  // the same pair is "checking" while they are pending, and the next one "different" when none
  // will come. A missing library outweighs an unsettled run, and silence blocks only where there
  // is an author to compare with.
  const cases: [ContentResult, ContentResult | null, 'lists' | 'pending' | '', string, string?][] =
    [
      [kit('D:\\Libs', 'f'), author, 'lists', 'same', 's'],
      [kit('D:\\Libs', 'f'), author, 'pending', 'checking', 'u'],
      [kit('D:\\Libs', 'g'), author, '', 'different', 'd'],
      [{ ...none, settled: false }, author, 'pending', 'missing', 'm'],
      [{ ...author, settled: false }, author, '', 'unknown', 's'],
      [kit('D:\\Libs\\Kit', 'f', { windows: [{ title: 'Activate' }] }), author, '', 'blocked', 's'],
      [{ ...author, silent: true }, author, '', 'blocked', 's'],
      [author, none, '', 'same', 's'],
      [none, none, '', 'missing', 'm'],
      [{ ...author, silent: true }, null, '', 'same'],
      [none, null, '', 'missing'],
    ]
  for (const [index, [mine, theirs, known, status, letters]] of cases.entries()) {
    const verdict = compareContent(
      mine,
      null,
      theirs && summary(theirs),
      known === 'lists' ? lists : null,
      known === 'pending',
      'ben',
    )
    // `refLacks` names Kit whenever the author lacked it, even if this computer has it.
    assert.deepEqual(
      [verdict.status, libraryLetters(verdict), verdict.refLacks],
      [status, letters, theirs === none ? ['Kit'] : []],
      `case ${index}`,
    )
  }
})
