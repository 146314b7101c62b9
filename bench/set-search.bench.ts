// Looking for a session's Set among a musician's projects, where only the oldest carries its mark.
import { createReadStream, mkdirSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { finished } from 'node:stream/promises'
import { createGunzip, gzipSync } from 'node:zlib'
import { systemClock } from '@vantoro/core'
import { findSetOfRoom } from '../app/engine/service/index.ts'
import { amount, inMemoryFolder, report, timedAsync, withLongestPause } from './tools/index.ts'

const SETS = 10
const SET_BYTES = 20e6
const ROOM = 'amber-chord-417'

/**
 * The random digits hardly compress, so that unpacking has real work to do; a constant value would
 * shrink to almost nothing.
 */
const knob = (id: number): string =>
  `\t\t\t\t<Knob Id="${id}">\n\t\t\t\t\t<Manual Value="${Math.random()}" />\n\t\t\t\t</Knob>\n`

await inMemoryFolder(async (folder) => {
  // A knob is some 74 characters long, which makes about 270,000 of them. Array.from drops the
  // fraction of the division.
  const knobs = Array.from({ length: SET_BYTES / knob(0).length }, (_, id) => knob(id))
  const unmarked = gzipSync(knobs.join(''), { level: 1 })
  // Packed on its own and appended below: gzip members that follow each other unpack as one
  // stream, so the mark comes after the 20 MB of knobs and is seen only once these are unpacked.
  const mark = gzipSync(JSON.stringify({ kestrin: JSON.stringify({ room: ROOM }) }))
  const paths = Array.from({ length: SETS }, (_, n) => {
    const project = join(folder, `Song ${n} Project`)
    const path = join(project, 'Song.als')
    mkdirSync(project)
    writeFileSync(path, n === 0 ? Buffer.concat([unmarked, mark]) : unmarked)
    // The times are n seconds after 1970, so Song 0, the one with the mark, is the oldest. A
    // search from the newest to the oldest opens it last.
    utimesSync(path, n, n)
    return path
  })
  const bare = await timedAsync(async () => {
    for (const path of paths)
      await finished(
        createReadStream(path)
          .pipe(createGunzip({ chunkSize: 2 ** 18 }))
          .resume(),
      )
  })
  const { ms, pauseMs } = await withLongestPause(async () => {
    // Without this check a search that gave up early would pass for a fast one.
    if ((await findSetOfRoom(ROOM, [folder], systemClock, { ms: Infinity })) !== paths[0])
      throw new Error('the Set was not found')
  })
  report(`${SETS} Sets of 20 MB searched`, ms, 'ms', {
    beside: `only unpacked: ${amount(bare)}`,
  })
  report('longest pause', pauseMs, 'ms', { atMost: 50 })
})
