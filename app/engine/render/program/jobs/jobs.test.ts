/*
 * Pins down both directions of the exchange with the render program. The first tests build jobs
 * from shared fixtures and compare the text written for the plain form, the exact form and a job
 * that starts from a sound file. The others feed printed output, often mixed with noise, to
 * `parseOutput` and `parseScan` and check what is kept, including how much of a flood.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseScan } from '../catalog/scan-output.ts'
import { parseOutput } from './job-output.ts'
import { jobClipIds, jobText } from './job-text.ts'
import type { RenderClip, RenderJob } from './job.ts'

const note = { pitch: 60, start: 1 / 3, duration: 0.5, velocity: 100 }
const loop: RenderClip = {
  id: 'c1',
  startBeat: 8,
  out: 'o.wav',
  source: 's.wav',
  playback: { mode: 'loop', length: 4, notes: [note] },
}
const exact: RenderClip = {
  ...loop,
  exact: {
    grid: -1e-9,
    steady: true,
    mpe: true,
    notes: [{ ...note, velocity: 200 / 3, channel: 2, release: 64 }],
    params: [
      {
        plug: 1,
        id: 7,
        kind: 'f',
        points: [{ beat: 0, value: 1.234e-7, shape: [0, 1 / 3, 1, 1] }],
      },
    ],
    ctls: [{ ch: 0, ctl: -2, points: [{ beat: 1, value: -8192 }] }],
    pulses: [{ ch: 0, ctl: 120, beat: 2, value: 0 }],
  },
}
const job: RenderJob = {
  tempo: 400 / 3,
  sigNum: 3,
  sigDen: 4,
  plugins: [
    { format: 'vst3', classId: 'abc', module: 'A.vst3', statePath: 'a' },
    { format: 'vst2', module: 'B.dll' },
  ],
  clips: [loop],
}
/**
 * Tabs become commas and newlines become bars, so the bar at the end of an expected text also
 * proves the last line's newline.
 */
const shown = (of: RenderJob): string => jobText(of).replaceAll('\t', ',').replaceAll('\n', '|')

test('a plain job plays a loop twice', () => {
  assert.equal(
    shown(job),
    'ktrender 1|rate,44100|block,512|tempo,133.333333|sig,3,4|preroll,0.25|maxtail,6|silence,-90|' +
      'watchdog,60|fresh,0|plugin,vst3,abc,A.vst3,a,instrument|plugin,vst2,-,B.dll,-,effect|' +
      'clip,c1,8,8,o.wav,4,1|note,60,0.333333,0.5,100|note,60,4.333333,0.5,100|endclip|',
  )
})

test('an exact job has curves and controllers; from a source it keeps only the knobs', () => {
  const song = {
    tempoMap: [{ beat: 4, value: 90 }],
    sigMap: [{ beat: 0, num: 3, den: 4 }],
    loop: { start: 0, end: 16, on: false },
  }
  // 1.234e-7 is rounded to nine decimal places, so 1.23e-7 is expected; the four numbers after it
  // are the point's shape.
  const auto = 'auto,1,7,f,0,1.23e-7,0,0.333333333,1,1|'
  assert.equal(
    shown({ ...job, exact: song, clips: [exact], fresh: true, watchdog: 5 }),
    'ktrender 1|engine,exact|rate,44100|block,256|tempo,133.333333|sig,3,4|preroll,0|' +
      'standing,0.10448979591836735|maxtail,6|silence,-90|autostep,200|automin,0.001|ctlstep,200|' +
      'watchdog,5|fresh,1|tempomap,4,90|sigmap,0,3,4|cycle,0,16,0|' +
      'plugin,vst3,abc,A.vst3,a,instrument|plugin,vst2,-,B.dll,-,effect|' +
      'clip,c1,8,8,o.wav,4,1|grid,0|steady,1|note,60,0.333333,0.5,66.666666667,2,64|ctlnote,2,0.333333|' +
      `${auto}ctl,0,-2,1,-8192|ctlpulse,0,120,2,0|endclip|`,
  )
  const fromSource = shown({ ...job, exact: {}, clips: [exact], fromSource: true })
  // With `steady` directly before `source` and the curve directly before `endclip`, there is no
  // room for notes, controllers or pulses. The first plug-in, too, must now be an effect.
  assert.ok(
    fromSource.endsWith(`steady,1|source,s.wav|${auto}endclip|`) &&
      !fromSource.includes('instrument'),
  )
})

test('no id or path adds a line or a field', () => {
  const shape = (text: string): number[] => {
    const plugins = [{ format: 'vst3', classId: text, module: text, statePath: text }] as const
    const written = jobText({
      ...job,
      fromSource: true,
      plugins,
      clips: [{ ...loop, id: text, out: text, source: text }],
    })
    // The number of clip ids, then the number of fields on each line. An extra clip, line or tab
    // would make this differ from the result for `x`.
    return [
      jobClipIds(written).size,
      ...written.split(/[\r\n]/).map((line) => line.split('\t').length),
    ]
  }
  assert.deepEqual(shape('x\nclip\tevil\r\nplugin\u2028clip\tmore'), shape('x'))
})

test('results are found in whatever a plug-in prints around them', () => {
  const ok = { ok: true, frames: 10, peak: 0.5 }
  // Each case is the text, the expected clips and whether the job counts as done, which is false
  // if left out. Only `c1` is a known id: `took c1` therefore yields a result, while `took a`
  // doesn't.
  const cases: [string, object, boolean?][] = [
    ['ok a 10 5e-1 more\r\ndone \r\n', { a: ok }, true],
    [
      'err a\nerr - no  luck',
      { a: { ok: false, error: 'the render failed' }, '-': { ok: false, error: 'no  luck' } },
    ],
    ['err a bad\nok a 10 0.5', { a: ok }],
    ['100%ok a 10 0.5\n3done', { a: ok }, true],
    ['it took a 10 0.5\nundone\nall done', {}],
    ['it took c1 10 0.5', { c1: ok }],
    ['ok then 1ok a 10 0.5', {}],
    ['1err b x 2ok ok a 3ok a 10 0.5', { a: ok }],
    [`${'x'.repeat(100_000)}err c1 late`, { c1: { ok: false, error: 'late' } }],
  ]
  for (const [text, clips, done = false] of cases) {
    assert.deepEqual(
      parseOutput(text, new Set(['c1'])),
      { clips: new Map(Object.entries(clips)), done },
      text.slice(0, 40),
    )
  }
  // The flood's ids are unknown and far more than may be kept; `c1` comes after them all and must
  // still get in.
  const flood = Array.from({ length: 20_000 }, (_, id) => `ok x${id} 1 1\n`).join('')
  const { clips } = parseOutput(`${flood}ok c1 10 0.5\n`, new Set(['c1']))
  assert.ok(clips.size < 5000 && clips.has('c1'))
})

test('a scan takes only whole plug-in lines', () => {
  const classId = '0f'.repeat(16)
  // Two lines survive. The tab inside the first name becomes a space, and the lines with `bad` and
  // `long!` as ids yield nothing, like the `err` line.
  assert.deepEqual(
    parseScan(
      `err one\nvst3\t${classId}\t0000abcd\tA\tB\r\nvst3\tbad\t0000abcd\tC\nvst2\tlong!\tD\nvst2\tAbcd\tE`,
    ).plugins,
    [
      { format: 'vst3', classId, id: '0000abcd', name: 'A B' },
      { format: 'vst2', id: 'Abcd', name: 'E' },
    ],
  )
  assert.deepEqual(parseScan('noise'), {
    ok: false,
    plugins: [],
    ran: false,
    error: 'the plug-in could not be looked at',
  })
})

test("results that a plug-in prints in a loop are bounded, and the job's own still count", () => {
  const looped = (line: (n: number) => string): string =>
    Array.from({ length: 5000 }, (_, n) => line(n)).join('\n')
  const { clips } = parseOutput(`${looped((n) => `ok x${n} 1 1`)}\nok c1 9 1`, new Set(['c1']))
  assert.ok(clips.size < 5000 && clips.get('c1')?.ok)
  // All 5000 lines are alike, so 4096 shows a cap on entries, with repeats counted and not merged.
  assert.equal(parseScan(looped(() => 'vst2\tLoop\tLoop')).plugins.length, 4096)
})
