/*
 * Checks the wording of `watchLine` for sent, stuck and held reports, by the start of each
 * sentence only, so the explanations after it can be reworded freely.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { watchLine } from './index.ts'
import type { WatchReport } from './index.ts'

test('a report names its object as a sentence needs it', () => {
  const report = { docId: 'd', track: 'Lead', who: 'Ben', untracked: true, members: [] }
  // The clipper row guards the word boundary in the pattern that strips articles: only the whole
  // words clip and device lose theirs, while a name that merely begins alike stays as it is.
  const cases: [Pick<WatchReport, 'kind' | 'device' | 'count'>, string][] = [
    [{ kind: 'sent', device: 'the clip “Riff”' }, 'Sent your clip “Riff” on Lead to Ben: '],
    [{ kind: 'sent', device: 'a device' }, 'Sent your device on'],
    [{ kind: 'sent', device: 'the clipper' }, 'Sent your the clipper on'],
    [{ kind: 'stuck', device: 'a clip' }, "A clip on Lead still differs from Ben's"],
    [{ kind: 'held', device: '', count: 1 }, '1 more device or clip differs'],
    [{ kind: 'held', device: '', count: 3 }, '3 more devices and clips differ'],
  ]
  // Each case's fields are laid over the shared report. A line shorter than the expected start
  // fails too, as the slice then comes out shorter.
  for (const [fields, start] of cases)
    assert.equal(watchLine({ ...report, ...fields }).slice(0, start.length), start)
})
