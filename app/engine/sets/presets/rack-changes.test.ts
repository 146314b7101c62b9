import assert from 'node:assert/strict'
import { test } from 'node:test'
import { holdSame, takeBackIn } from './index.ts'
import { device, preset, rack } from './preset.testing.ts'

const simpler = (sample: string, knob = 0): string =>
  device('OriginalSimpler', `<Manual Value="${knob}" /><Sample Value="${sample}" />`)
const [reverb, delay] = [device('Reverb'), device('Delay')]
const [kick, snare, hat, boom, clap] = ['kick', 'snare', 'hat', 'boom', 'clap'].map((name) => [
  simpler(name),
]) as [string[], string[], string[], string[], string[]]

/** `back`: null when the change can't be taken back. */
const CASES: Record<
  string,
  Record<'before' | 'after' | 'now', string[][]> & { back: string[][] | null }
> = {
  'others put a sample into another chain': {
    before: [kick, snare],
    after: [boom, snare],
    now: [boom, clap],
    back: [kick, clap],
  },
  'others turned a knob in the same chain': {
    before: [kick, snare],
    after: [boom, snare],
    now: [[simpler('boom', 5)], clap],
    back: [kick, clap],
  },
  'others put a sample into the same chain': {
    before: [kick, snare],
    after: [boom, snare],
    now: [clap, snare],
    back: null,
  },
  'others put a sample into the same chain, and another one is like it': {
    before: [boom, kick],
    after: [kick, kick],
    now: [clap, kick],
    back: null,
  },
  'others put the new sample into another chain, and a third one here': {
    before: [kick, snare],
    after: [boom, snare],
    now: [clap, boom],
    back: null,
  },
  'others added a chain in front': {
    before: [kick, snare],
    after: [boom, snare],
    now: [hat, boom, snare],
    back: [hat, kick, snare],
  },
  'others added a chain like it': {
    before: [kick, snare],
    after: [boom, snare],
    now: [hat, boom, boom],
    back: null,
  },
  'a device was deleted, and others put in a sample': {
    before: [kick, [reverb]],
    after: [kick, []],
    now: [boom, []],
    back: [boom, [reverb]],
  },
  'a device was deleted, and others added one': {
    before: [kick, [reverb]],
    after: [kick, []],
    now: [[...kick, delay], []],
    back: null,
  },
  'chains changed places': {
    before: [kick, snare, hat],
    after: [snare, kick, hat],
    now: [snare, kick, clap],
    back: null,
  },
}

test("a change inside a rack is taken back beside others' in other chains", () => {
  const textOf = (chains: string[][]): string => preset(rack(chains))
  const flat = (xml?: string): string | undefined => xml?.replace(/\s/g, '')
  for (const [name, { before, after, now, back }] of Object.entries(CASES)) {
    const taken = takeBackIn(textOf(now), textOf(before), textOf(after))
    assert.equal(flat(taken?.xml), back ? flat(textOf(back)) : undefined, name)
  }
  const [before, after, now] = [
    [kick, snare],
    [boom, snare],
    [boom, clap],
  ].map(textOf)
  assert.equal(takeBackIn(now!.replace('12.0_', '11.0_'), before!, after!), null)
})

test('two files of a rack hold the same if only knobs, sounds or the Live that wrote them differ', () => {
  const sound = (hex: string): string =>
    device('PluginDevice', `<ProcessorState>${hex}</ProcessorState>`)
  const written = (live: string, ...devices: string[]): string =>
    preset(rack([devices]), live).replace('12.0_', `${live}_`)
  const one = written('12.1', simpler('kick'), sound('01'))
  const others = {
    turned: written('12.1', simpler('kick', 5), sound('02')).replace('Live 12.1', 'Live 12.1.5'),
    refilled: written('12.1', simpler('hat'), sound('01')),
    newer: written('12.4', device('OriginalSimpler', '<New />'), sound('01')),
    'newer, moved': written('12.4', sound('01'), simpler('kick')),
  }
  const same = Object.entries(others).filter(([, other]) => holdSame(one, other))
  assert.deepEqual(
    same.map(([name]) => name),
    ['turned', 'newer'],
  )
})
