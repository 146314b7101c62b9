/*
 * Runs checkWelcome on made-up welcomes and compares the lines it reports with the expected ones.
 * linesOf fills in a default welcome, passes a reporter that records its calls, and returns the
 * recording. The default offers the SCRIPT_FEATURES but has no native part, so a case adds just
 * the fields it is about. The first test compares whole reports; the last one filters each report
 * by a pattern first, because a ready native part brings many lines that a case isn't about.
 */
import { deepEqual, ok } from 'node:assert/strict'
import { test } from 'node:test'
import { SCRIPT_FEATURES, parseEdition } from '../../live/index.ts'
import type { Welcome } from '../../live/index.ts'
import { checkWelcome } from './welcome-checks.ts'

function linesOf(fields: Partial<Welcome>): string[] {
  const lines: string[] = []
  // The status is fixed first and the texts come later, so one function serves all three reporter
  // methods. A fix becomes a third part of the line; a line with two parts has no fix.
  const say =
    (status: string) =>
    (...texts: string[]) =>
      void lines.push([status, ...texts].join(' | '))
  const welcome = {
    proto: 1,
    script: '1',
    caps: {},
    live: {},
    set: {},
    features: [...SCRIPT_FEATURES],
  }
  // The given fields replace the defaults whole, not key by key: passing `devices` drops nothing
  // else, while `features: []` takes away every feature.
  checkWelcome(
    { ok: say('ok'), warn: say('warn'), fail: say('fail') },
    { ...welcome, ...fields },
    'Install it',
  )
  return lines
}

/**
 * What updateFix makes of the 'Install it' that linesOf passes.
 */
const UPDATE = 'Install it, then restart Live'
const ready = { state: 'ready' }

test('without a native part that is ready, only the services that report a state get a line', () => {
  deepEqual(linesOf({}), [
    `warn | Vantoro in Live can't show outlines, name tags and clip fades (it is out of date). | ${UPDATE}`,
  ])
  // Native is off here, yet automation and devices still get their lines, since those two checks
  // go by their own service's state. The checks made with whenReady stay silent.
  deepEqual(
    linesOf({
      native: { state: 'off' },
      automation: { state: 'lost' },
      devices: { ...ready, import: false },
    }),
    [
      'ok | Outlines, name tags and clip fades are switched off',
      'warn | Arrangement automation: Vantoro in Live stopped answering, so it syncs only when the Set is saved | Restart Live',
      "warn | Racks and samplers: Vantoro in Live can't save and load devices in this Live, so they reach the others empty",
    ],
  )
})

test("what a Mac's helper doesn't have yet is left out, or reworded and given no fix", () => {
  const mac = (...ids: number[]) => ({
    ...ready,
    platform: 'mac',
    services: ids.map((id) => ({ id, name: `s${id}` })),
  })
  // Services 1 and 2 are listed, so 3, 4 and 5 are named as missing and their families are left
  // out. The outdated automation loses its update fix in the rewording.
  deepEqual(linesOf({ native: mac(1, 2), automation: { state: 'outdated' } }), [
    'ok | Vantoro in Live runs on this Mac: s1, s2',
    'warn | Not on this Mac yet (Vantoro gets them there one by one): clip fades and the Sample box; device settings and presets; Ctrl+Z for your own changes',
    "warn | Arrangement automation: Vantoro doesn't do it on this Mac yet, so it syncs only when the Set is saved",
  ])
  // Service 4 brings the whole devices family, so only one line is looked for. The "or can't do
  // them" ending must be gone from it.
  ok(
    linesOf({ native: mac(4), devices: ready }).includes(
      "warn | Track groups, order and freezing don't sync: Vantoro doesn't do it on this Mac yet",
    ),
  )
})

test('a feature that is not offered, a flag that is not exactly true, and flags that build on others', () => {
  const part = `part of Vantoro in Live is out of date | ${UPDATE}`
  const intro = parseEdition({ source: 'name', product: 'intro', has: { maxForLive: false } })!
  // The pattern picks the lines to compare, so it must also match a line that should be absent:
  // /expression/ would catch the `mpeTell` line, which `needs: 'mpe'` holds back.
  const cases: [about: RegExp, fields: Partial<Welcome>, lines: string[]][] = [
    [
      /Generator/,
      { features: [] },
      [
        `warn | The MIDI Transformation and Generator tools' settings don't sync: Vantoro in Live is out of date. | ${UPDATE}`,
      ],
    ],
    [
      /Generator/,
      { noteTools: 1 },
      [`warn | The MIDI Transformation and Generator tools' settings don't sync: ${part}`],
    ],
    [
      /info text/i,
      { devices: { texts: true } },
      ["ok | A device's info text, a rack's macro names and a chain's info text are synced"],
    ],
    [
      /pitch bend|expression/,
      { devices: { ...ready, mpeTell: true } },
      [`warn | A MIDI note's pitch bend, slide and pressure curves (MPE) don't sync: ${part}`],
    ],
    [
      /VST/,
      { devices: { pstate: true } },
      [
        "ok | A VST2 plug-in's whole sound (a synth's patch, its samples) is synced",
        `warn | A VST3 plug-in's own sound doesn't sync: Vantoro in Live is older than this app | ${UPDATE}`,
      ],
    ],
    [
      /Map targets|references/,
      { devices: { state: 'starting', mxrefs: true, mxcreate: true } },
      ["ok | A Max device's Map targets (what an LFO's Map buttons point at) are synced"],
    ],
    [
      /edition|joins/,
      { edition: intro },
      [
        "ok | Live's edition: Intro (as the program's name says)",
        'ok | It joins sessions started from Live Intro (and the sessions it starts are for Live Intro users)',
      ],
    ],
  ]
  for (const [about, fields, lines] of cases) {
    deepEqual(
      linesOf({ native: ready, ...fields }).filter((line) => about.test(line)),
      lines,
    )
  }
  // Only the beginning is compared; the four devices are few enough to be named one by one.
  const runs =
    "ok | Live Intro runs Live's own Expression Control, LFO, MIDI Monitor and MPE Control; "
  ok(linesOf({ native: ready, edition: intro }).some((line) => line.startsWith(runs)))
})
