// What people do at random in a simulated session, and what happens to them. Each action is one row;
// Live refuses many of them, as it would a real person's.
import { join } from 'node:path'
import type { SeededRandom } from '@vantoro/core/testing'
import { Refusal, randomContentEdit } from '../../../stand-ins/live/index.ts'
import type { Live } from '../../../stand-ins/live/index.ts'
import { randomAutomation } from '../random-automation.ts'
import type { Musician } from './musician.ts'

export const PLUGINS = ['Glass', 'Smoke']
const DEVICES = ['Operator', 'Drift', 'Reverb', 'Delay', 'Saturator', 'Pitch']
/** No object has this id, and no key may name it. */
const NOTHING = '?'

export interface Turn {
  musician: Musician
  hand: Live['do']
  random: SeededRandom
  /** A random object that anyone may edit; an id that Live refuses when there is none. */
  any: (type: string, test?: (props: Record<string, unknown>) => boolean) => string
  /** One of the few beats where people work. */
  beat: number
  /** Runs something after a while, at the latest when everyone has stopped editing. */
  later: (ms: number, run: () => unknown) => void
}

export type Action = (turn: Turn) => unknown

const midi = ({ kind }: Record<string, unknown>): boolean => kind === 'midi'
const arranged = ({ view }: Record<string, unknown>): boolean => view === 'arrangement'
const note = (random: SeededRandom) => ({
  pitch: 60 + random.int(3),
  start: random.int(8) / 2,
  duration: 1,
})

const MIXING: Record<string, Action> = {
  fader: ({ hand, any, random }) =>
    hand.set({ id: any('track'), props: { volume: random(), pan: random() } }),
  drag: ({ hand, any, random }) =>
    hand.drag({
      id: any('track'),
      key: 'volume',
      values: Array.from({ length: 2 + random.int(20) }, random),
    }),
  mute: ({ hand, any, random }) =>
    hand.set({ id: any('track'), props: { mute: random.chance(0.5) } }),
  solo: ({ hand, any, random }) =>
    hand.set({ id: any('track'), props: { solo: random.chance(0.5) } }),
  send: ({ hand, any, random }) =>
    hand.set({ id: any('track'), props: { [`send:${any('return')}`]: random() } }),
  route: ({ hand, any }) => hand.set({ id: any('track'), props: { outType: `t:${any('track')}` } }),
  tempo: ({ hand, random }) => hand.set({ id: 'song', props: { tempo: 60 + random.int(100) } }),
  knob: ({ hand, any, random }) => hand.set({ id: any('device'), props: { 'p:1': random() } }),
}

const STRUCTURE: Record<string, Action> = {
  addTrack: ({ hand, random }) =>
    hand.addTracks({ kind: random.pick(['midi', 'audio']), index: random.int(2) }),
  rename: ({ hand, any, random }) =>
    hand.rename({ id: any('track'), name: random.pick(['Bass', '# Keys', '']) }),
  moveTrack: ({ hand, any }) => hand.move({ id: any('track'), before: any('track') }),
  group: ({ hand, any }) => hand.group({ tracks: [...new Set([any('track'), any('track')])] }),
  ungroup: ({ hand, any }) => hand.ungroup({ id: any('track', ({ kind }) => kind === 'group') }),
  freeze: ({ hand, any, random }) =>
    hand.set({ id: any('track'), props: { frozen: random.chance(0.5) } }),
  add: ({ hand, random, beat }) =>
    hand.add({ type: random.pick(['return', 'scene', 'locator']), props: { time: beat } }),
  reorder: ({ hand, any, random }) => {
    const type = random.pick(['scene', 'return'])
    return hand.move({ id: any(type), before: any(type) })
  },
  duplicate: ({ hand, any, random }) =>
    hand.duplicate({ id: any(random.pick(['track', 'clip', 'device'])) }),
  erase: ({ hand, any, random }) =>
    hand.erase({
      id: any(random.pick(['track', 'return', 'scene', 'locator', 'device', 'clip', 'note'])),
    }),
  load: ({ hand, any, random }) => hand.load({ track: any('track'), device: random.pick(DEVICES) }),
  moveDevice: ({ hand, any, random }) =>
    hand.move({
      id: any('device'),
      ...(random.chance(0.5) ? { track: any('track') } : { index: random.int(3) }),
    }),
}

const CLIPS: Record<string, Action> = {
  slotClip: ({ hand, any, random }) =>
    hand.addClips({
      track: any('track', midi),
      props: { view: 'session', scene: any('scene') },
      notes: [note(random)],
    }),
  arrangeClip: ({ hand, any, random, beat }) =>
    hand.addClips({
      track: any('track', midi),
      props: { view: 'arrangement', start: beat, length: 4 },
      notes: [note(random)],
    }),
  moveToSlot: ({ hand, any }) =>
    hand.move({
      id: any('clip', (props) => !arranged(props)),
      scene: any('scene'),
      track: any('track', midi),
    }),
  moveInTime: ({ hand, any, beat }) =>
    hand.set({ id: any('clip', arranged), props: { start: beat } }),
  resize: ({ hand, any, random }) =>
    hand.set({ id: any('clip'), props: { length: 1 + random.int(8) } }),
  addNote: ({ hand, any, random }) =>
    hand.notes({ clip: any('clip', midi), add: [{ props: note(random) }] }),
  editNote: ({ hand, any, random }) =>
    hand.set({ id: any('note'), props: { velocity: 1 + random.int(127) } }),
}

const AUTOMATION: Record<string, Action> = {
  automateAnything: ({ musician, random }) => randomAutomation(musician.live, random),
  reenable: ({ hand }) => hand.reenable(),
  drawLane: ({ hand, any, random, beat }) =>
    hand.draw({
      id: any('track'),
      target: 'mixer:pan',
      points: random.chance(0.2) ? null : [[beat, random()]],
    }),
  drawEnvelope: ({ hand, any, random }) =>
    hand.draw({
      id: any('clip'),
      target: 'mixer:volume',
      points: random.chance(0.2) ? null : [[0, random()]],
    }),
}

const CONTENTS: Record<string, Action> = {
  content: ({ musician: { live, computer }, random }) =>
    randomContentEdit(live, random, join(computer.homeDir, 'Samples')),
  audioClip: ({ musician: { computer }, hand, any, random, beat }) => {
    const path = computer.writeFile(`Samples/${computer.newId()}.wav`, `sound ${random()}`)
    const track = any('track', ({ kind }) => kind === 'audio')
    return hand.addClips({ track, props: { view: 'arrangement', start: beat, length: 4 }, path })
  },
}

const PLAYING: Record<string, Action> = {
  undo: ({ musician, random }) =>
    musician.session.undo[random.chance(0.7) ? 'undoStep' : 'redoStep'](),
  play: ({ hand, later, random }) => {
    later(random.int(20_000), () => hand.stop())
    return hand.play({})
  },
  launch: ({ hand, any, later }) => {
    later(5000, () => hand.stop())
    return hand.launch({ what: 'scene', id: any('scene') })
  },
  flip: ({ musician, random }) =>
    musician.session.setSwitch(random.pick(['play', 'launch']), random.chance(0.6)),
}

const TROUBLE: Record<string, Action> = {
  drop: ({ musician }) => musician.computer.network.drop(),
  offline: ({ musician: { computer }, random, later }) => {
    computer.network[random.chance(0.5) ? 'cut' : 'freeze']()
    later(random.int(60_000), () => computer.network.restore())
  },
  hang: ({ hand, random }) => hand.hang({ ms: random.int(9000) }),
  dialog: ({ hand, random, later }) => {
    later(random.int(10_000), () => hand.answer({ answer: 'ok' }))
    return hand.dialog({})
  },
  refuse: ({ hand, random }) => hand.refuse({ code: 'busy', times: 1 + random.int(3) }),
}

/** By theme, each with its share of all actions. */
export const ACTIONS: Record<string, [weight: number, actions: Record<string, Action>]> = {
  mixing: [5, MIXING],
  structure: [6, STRUCTURE],
  clips: [6, CLIPS],
  automation: [2, AUTOMATION],
  contents: [3, CONTENTS],
  playing: [2, PLAYING],
  trouble: [1, TROUBLE],
}

/** Only the watchdog carries this, and it heals no plug-in and no device outside a track. */
export const drift: Action = ({ musician: { live }, hand, any, random }) => {
  const { tree } = live.set
  const id = any(random.pick(['device', 'clip']), ({ className }) => className !== 'PluginDevice')
  const isOnTrack = tree.get(tree.get(id)?.parent ?? NOTHING)?.type === 'track'
  return isOnTrack && hand.drift({ id, value: random.int(1000) })
}

const SETTING_TYPES = ['track', 'return', 'scene', 'clip', 'note', 'device', 'locator', 'groove']
/** What an object is, what has an action of its own, and edges that two people can push past each other. */
const NO_SETTING =
  /^(?:_|ov:|params$|className$|insertName$|kind$|view$|group$|take$|scene$|link$|frozen$|x:compat|looping$|length$|loop\w|\w+Marker$)/

/** People choose from the grid that Live shows, in which no two colours are nearly the same. */
const COLORS = [0xff94a6, 0xffa529, 0x1aff2f, 0x5cffe8]

/** Changes any property that Live reports, whatever it stands for. */
export const setting: Action = ({ musician: { live }, hand, any, random }) => {
  const id = any(random.pick(SETTING_TYPES))
  const { props = {} } = live.set.tree.get(id) ?? {}
  const keys = Object.keys(props).filter((key) => !NO_SETTING.test(key))
  if (keys.length === 0) return undefined
  const families = Map.groupBy(keys, (key) => key.split(/[:.]/, 1)[0])
  const key = random.pick(random.pick([...families.values()]))
  const was = props[key]
  const value =
    typeof was === 'boolean'
      ? !was
      : typeof was === 'number'
        ? random.pick(key === 'color' ? COLORS : [0, 1, was + 1, was / 2])
        : random.pick(['', 'Other'])
  return hand.set({ id, props: { [key]: value } })
}

/** `reserved`: tracks that are left alone, with all that is in them. */
export function picker(
  live: Live,
  random: SeededRandom,
  reserved: (id: string) => boolean,
): Turn['any'] {
  const { tree } = live.set
  const isFree = (id: string | null): boolean =>
    id === null || (!reserved(id) && isFree(tree.get(id)!.parent))
  return (type, test = () => true) => {
    const found = [...tree.all()].filter(
      (one) => one.type === type && test(one.props) && isFree(one.id),
    )
    return found.length > 0 ? random.pick(found).id : NOTHING
  }
}

/** Makes tracks, devices, scenes, clips and notes, moves some of them, and deletes others. */
export async function rearrange(hand: Live['do'], { tree }: Live['set']): Promise<void> {
  const [first] = tree.order('tracks')
  const track = await hand.addTracks({ name: 'Lead', index: 1 })
  const scene = await hand.add({ type: 'scene' })
  const [operator, effect] = [
    await hand.load({ track, device: 'Operator' }),
    await hand.load({ track, device: 'Reverb' }),
  ]
  const notes = [{ pitch: 60 }, { pitch: 64 }]
  const slot = await hand.addClips({ track, props: { view: 'session', scene }, notes })
  const inTime = { view: 'arrangement', start: 0, length: 4 }
  const clip = await hand.addClips({ track, props: inTime, notes })
  await hand.move({ id: track, before: first! })
  await hand.move({ id: effect, track: first! })
  await hand.set({ id: clip, props: { start: 8 } })
  const [note, another] = tree.children(clip, 'note')
  await hand.set({ id: note!.id, props: { pitch: 72 } })
  for (const id of [another!.id, slot, operator, tree.order('scenes')[0]!]) await hand.erase({ id })
}

export async function unlessRefused(run: () => unknown): Promise<void> {
  try {
    await run()
  } catch (error) {
    if (!(error instanceof Refusal)) throw error
  }
}
