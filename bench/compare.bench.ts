// Comparing two large Sets. With LIVE_FILES they are a real song's tracks many times over, else tracks of
// knobs and notes.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { readAls, scanXml } from '../app/engine/live/index.ts'
import { device, knob, liveSet } from '../app/engine/sets/compare/sets.testing.ts'
import { compareModels, verifyModel } from '../app/engine/sets/index.ts'
import { amount, collectGarbage, report, timed } from './tools/index.ts'

const REAL_SONG = 'sets/12.2-song-with-takes-and-automation.als'

function song(): string {
  const folder = process.env.LIVE_FILES
  if (folder) return readAls(readFileSync(join(folder, REAL_SONG)))
  const times = (count: number, make: (n: number) => string): string =>
    Array.from({ length: count }, (_, n) => make(n)).join('')
  const note = (n: number): string =>
    `<MidiNoteEvent Time="${n / 4}" Duration="0.25" Velocity="100" OffVelocity="64" NoteId="${n}"/>`
  // Rounded to single precision, which gives most values the long decimals that such floats have
  // when written out.
  const knobs = times(200, (n) => knob(`Knob.${n}`, Math.fround(n / 300), n))
  const devices = times(10, (n) => device('Eq8', n, knobs))
  const members = `<MidiClip Id="0"><Notes>${times(500, note)}</Notes></MidiClip>`
  // Puts each tag that directly follows another on a line of its own behind ten tabs, so that the
  // scanner also has whitespace to get through.
  return liveSet([{ name: 'Track', devices, members }]).replaceAll('><', `>\n${'\t'.repeat(10)}<`)
}

/**
 * Repeats everything between the first pair of Tracks tags until that part has about the wanted
 * size; what surrounds it stays single. Tracks of 2 MB come 13 times for 25 MB, as 12.5 is rounded
 * up. The text must hold both tags, and its tracks must be no longer than twice `bytes`, or the
 * count rounds to 0.
 */
function enlarged(xml: string, bytes: number): string {
  const [start, end] = [xml.indexOf('<Tracks>') + '<Tracks>'.length, xml.indexOf('</Tracks>')]
  const tracks = Array<string>(Math.round(bytes / (end - start))).fill(xml.slice(start, end))
  return [xml.slice(0, start), ...tracks, xml.slice(end)].join('')
}

function compare(xml: string, megabytes: number, atMost?: number): void {
  // Two calls make two separate strings with equal contents, so the comparison can't end early
  // because both sides are the same object.
  const [here, there] = [enlarged(xml, megabytes * 1e6), enlarged(xml, megabytes * 1e6)]
  const bare = timed(() => [here, there].map((text) => scanXml(text, { open() {}, close() {} })))
  const ms = timed(() => {
    // Verifying both models is part of the measured time. The throw stops the benchmark if equal
    // texts ever compare as different.
    if (!compareModels(verifyModel(here), verifyModel(there)).equal) throw new Error('they differ')
  })
  report(`two Sets of ${megabytes} MB`, ms, 'ms', {
    atMost,
    beside: `scanning their tags: ${amount(bare)}`,
  })
}

const xml = song()
compare(xml, 25)
collectGarbage()
compare(xml, 100, 10_000)
// maxRSS is the peak of the whole process so far, in KiB, so it has to be read after the largest
// comparison. The collection between the two runs keeps the remains of the first from raising it.
report('the most memory', process.resourceUsage().maxRSS / 1024, 'MiB', { atMost: 1024 })
