// Two people change the same rack and take that back.
import { deepEqual, equal, match } from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { textOf } from '@vantoro/core'
import { assertSameSets } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { codes, duo } from './contents.testing.ts'

const REVERB = { className: 'Reverb', name: 'Reverb' }
const SIMPLER = { className: 'OriginalSimpler', name: 'Simpler' }

/** Each sample holds its name. */
async function drumRack(t: TestContext) {
  const group = await duo(t)
  const { ann, ben, clock, settle, track } = group
  const write = (who: Musician, sample: string) => who.computer.writeFile(`${sample}.wav`, sample)
  const pad = (name: string) => ({
    name,
    devices: [{ className: 'OriginalSimpler', name, path: write(ann, name) }, REVERB],
  })
  const chains = ['kick', 'snare', 'hat'].map(pad)
  const id = await ann.do.load({ track, device: 'Drum Rack', chains })
  await settle(70)

  const pads = ({ live }: Musician): string =>
    live.set
      .get(id)
      .inside!.chains!.map(({ devices }) =>
        devices.map(({ path, name }) => (path ? readFileSync(path, 'utf8') : name)).join('>'),
      )
      .join()
  const fill = async (who: Musician, place: number, sample: string, after = 5000) => {
    await who.do.dropSample({ id, inner: `${place}.0`, path: write(who, sample) })
    await clock.runAsync(after)
  }
  const press = async (who: Musician, step: 'undoStep' | 'redoStep'): Promise<string> => {
    const { message } = await clock.finish(who.session.undo[step]())
    await clock.runAsync('5 s')
    assertSameSets(ann, ben)
    return message
  }
  return { ...group, id, pads, fill, press }
}

test('two samples of a pad are compared by Undo and Redo while a collaborator works on other pads', async (t) => {
  const { ann, ben, clock, id, pads, fill, press } = await drumRack(t)
  await fill(ann, 0, 'boom')
  await fill(ben, 1, 'clap')
  await press(ann, 'undoStep')
  equal(pads(ben), 'kick>Reverb,clap>Reverb,hat>Reverb')
  await ben.do.addInner({ id, at: '2.2', device: REVERB })
  await clock.runAsync('5 s')
  await press(ann, 'redoStep')
  equal(pads(ben), 'boom>Reverb,clap>Reverb,hat>Reverb>Reverb')
  await press(ben, 'undoStep')
  await press(ben, 'undoStep')
  equal(pads(ann), 'boom>Reverb,snare>Reverb,hat>Reverb')
  await press(ann, 'undoStep')
  for (const one of [ann, ben])
    deepEqual([pads(one), codes(one)], ['kick>Reverb,snare>Reverb,hat>Reverb', []])
})

test('two people who change a rack at once, in different chains, both keep what they did', async (t) => {
  const { ann, ben, clock, id, pads, fill } = await drumRack(t)
  await fill(ann, 0, 'boom', 800)
  await fill(ben, 1, 'clap', 10_000)
  equal(pads(ann), 'boom>Reverb,clap>Reverb,hat>Reverb')
  await fill(ann, 2, 'tom', 800)
  await ben.do.eraseInner({ id, at: '0.1' })
  await clock.runAsync('10 s')
  equal(pads(ann), 'boom,clap>Reverb,tom>Reverb')
  await ben.do.addInner({ id, at: '0.1', device: REVERB })
  await clock.runAsync(800)
  await fill(ann, 2, 'bell', 10_000)
  equal(pads(ben), 'boom>Reverb,clap>Reverb,bell>Reverb')
  assertSameSets(ann, ben)
  for (const one of [ann, ben]) deepEqual(codes(one), [])
})

test('what crosses a collaborator in a rack is undone as the step that it was', async (t) => {
  const { ann, ben, clock, track, pads, fill, press } = await drumRack(t)
  const theirs = ben.session.sync.ids.toLive(ann.session.sync.ids.toDoc(track))
  await fill(ann, 0, 'boom', 800)
  await fill(ben, 1, 'clap', 1000)
  await ben.do.set({ id: theirs, props: { mute: true } })
  await clock.runAsync('10 s')
  await press(ben, 'undoStep')
  deepEqual(
    [ben.live.set.get(theirs).props.mute, pads(ann)],
    [false, 'boom>Reverb,clap>Reverb,hat>Reverb'],
  )
  await press(ben, 'undoStep')
  equal(pads(ann), 'boom>Reverb,snare>Reverb,hat>Reverb')
})

test('a pad that is filled while a collaborator compares two samples of another stays so', async (t) => {
  const { ann, ben, clock, pads, fill } = await drumRack(t)
  await fill(ann, 0, 'boom', 2500)
  for (const step of ['undoStep', 'redoStep', 'undoStep'] as const) {
    await clock.finish(ann.session.undo[step]())
    await clock.runAsync(1000)
    if (step === 'redoStep') await fill(ben, 1, 'clap', 0)
    await clock.runAsync(1500)
  }
  await clock.runAsync('10 s')
  for (const one of [ann, ben]) equal(pads(one), 'kick>Reverb,clap>Reverb,hat>Reverb')
  assertSameSets(ann, ben)
})

test('the knobs in a drum rack stay when somebody deletes a pad and a collaborator adds another', async (t) => {
  const { ann, ben, clock, id } = await drumRack(t)
  const knobs = (): [string, unknown][] => {
    const { props } = ann.live.set.get(id)
    const isKnob = RegExp(`^n:${textOf(props._nsig)}:.*:Reverb:5$`)
    return Object.entries(props).filter(([key]) => isKnob.test(key))
  }
  const turned = knobs().map(([key], place) => [key, place / 4])
  await ann.do.set({ id, props: Object.fromEntries(turned) })
  await clock.runAsync('5 s')
  await ann.do.eraseChain({ id, chain: '0' })
  await clock.runAsync('10 s')
  await ben.do.addChain({ id, chain: { name: 'Tom', devices: [SIMPLER, REVERB] } })
  await clock.runAsync('10 s')
  deepEqual(
    knobs().map(([, value]) => value),
    [0.25, 0.5, 2.5],
  )
  assertSameSets(ann, ben)
})

test('a device that was deleted in a rack comes back beside what a collaborator has changed since', async (t) => {
  const { ann, ben, clock, id, pads, fill, press } = await drumRack(t)
  await ann.do.eraseInner({ id, at: '0.1' })
  await clock.runAsync('5 s')
  await fill(ben, 1, 'clap')
  await press(ann, 'undoStep')
  equal(pads(ben), 'kick>Reverb,clap>Reverb,hat>Reverb')
})

test('an Undo that leaves a rack as a collaborator has changed it leaves its automation, too', async (t) => {
  const { ann, ben, clock, id, track, pads, fill, press } = await drumRack(t)
  const pan = `${id}:c:${textOf(ann.live.set.get(id).props._nsig)}:1:pan`
  await ann.do.draw({ id: track, target: pan, points: [[4, 0.5]] })
  await clock.runAsync('5 s')
  await ann.do.eraseInner({ id, at: '0.1' })
  await clock.runAsync('5 s')
  await fill(ben, 0, 'boom')
  match(await press(ann, 'undoStep'), /by somebody else: it is left as it is/)
  equal(pads(ben), 'boom,snare>Reverb,hat>Reverb')
  const drawn = ann.live.set.tree.lanesOf(track).filter(({ points }) => points.length > 1)
  equal(drawn.length, 1)
})
