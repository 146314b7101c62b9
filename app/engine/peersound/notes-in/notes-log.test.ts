import assert from 'node:assert/strict'
import { test } from 'node:test'
import { notesInText, notesOfSpan, parseNotesLog, readNotesIn } from './notes-log.ts'

function span(text: string): string | undefined {
  const log = `ktnotes 1 0 a; run 0 0 0; ${text}`.replaceAll('; ', '\n').replaceAll(' ', '\t')
  const notes = notesOfSpan(parseNotesLog(log)!.runs[0]!, 4, 8)
  if (notes) assert.deepEqual(readNotesIn(notesInText(notes)), notes)
  return notes?.map(({ start, duration, release }) => `${start}+${duration}/${release}`).join(' ')
}

test("a span's notes are paired oldest first, and only from a run that holds them whole", () => {
  assert.equal(
    span('on 4 60 99 0 1; on 5 60 99 0 1; off 6 60 1 0 1; off 9 60 2 0 1; at 9 1; '),
    '0+2/1 1+4/2',
  )
  assert.equal(span('on 3 60 99 0 1; off 5 60 1 0 1; on 7.99995 60 99 0 1; at 9 1; '), '')
  assert.equal(span('on 7 60 99 0 1; stop 9 1; '), '3+2/64')
  for (const text of ['on 7 60 99 0 1; at 9 1; ', 'lost; stop 9 1; ', 'stop 7 1; ', 'stop 9 1']) {
    assert.equal(span(text), undefined, text)
  }
  assert.equal(readNotesIn('{"ktnotesin":1,"notes":[[60,0,1,99,0]]}'), null)
})
