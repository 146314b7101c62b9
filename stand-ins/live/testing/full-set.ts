// A Set with one of everything that this Live can save, each with values other than the first ones.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { audioEffects } from '../devices/audio-effects.ts'
import { instruments } from '../devices/instruments.ts'
import { midiEffects } from '../devices/midi-effects.ts'
import type { Live } from '../live.ts'
import type { Chain, InnerDevice, Props } from '../set/objects.ts'

const FOLLOW: Props = { 'fa.on': true, 'fa.chance': 30, 'fa.jumpA': 3, info: 'It’s "two"\nlines' }

/** Adds to the demo Set of a Live with the plug-in "Glass", and gives the ids of the racks. */
export async function fillWithEverything(live: Live, folder: string): Promise<string[]> {
  const { do: hand, set } = live
  const sample = join(folder, 'loop.wav')
  writeFileSync(sample, '123456789')
  const [first] = set.tree.order('tracks') as [string]
  const [scene, other] = set.tree.order('scenes') as [string, string]
  const [send] = set.tree.order('returns') as [string]
  for (const { name } of Object.values({ ...instruments, ...audioEffects, ...midiEffects })) {
    const id = await hand.load({ track: await hand.addTracks({}), device: name })
    await hand.set({ id, props: { 'p:1': 1, 'p:2': 0.75, name: `My ${name}` } })
  }
  await hand.load({ track: first, device: 'Glass', plugin: true })

  const glass: InnerDevice = { className: 'PluginDevice', name: 'Glass', kind: 'audio_effect' }
  const simpler: InnerDevice = { className: 'OriginalSimpler', name: 'Kick', path: sample }
  const max: InnerDevice = {
    className: 'MxDeviceAudioEffect',
    name: 'LFO',
    blob: Buffer.from('{}'),
  }
  const effects: Chain[] = [{ name: 'Wet', devices: [glass, max] }]
  const nested: InnerDevice = { className: 'AudioEffectGroupDevice', name: 'FX', chains: effects }
  const racks: string[] = []
  for (const [device, chains] of Object.entries<Chain[]>({
    'Instrument Rack': [{ name: 'Keys', devices: [simpler, nested] }],
    'Drum Rack': [
      { name: 'Kick', devices: [{ className: 'DrumCell', name: 'Cell', path: sample }] },
      { name: 'a Room', isReturn: true, devices: [{ className: 'Reverb', name: 'Reverb' }] },
    ],
    'MIDI Effect Rack': [{ name: 'Up', devices: [{ className: 'MidiPitcher', name: 'Pitch' }] }],
  })) {
    const id = await hand.load({ track: await hand.addTracks({}), device, chains })
    await hand.set({ id, props: { 'p:1': 64, 'c:0:volume': 0.5, 'c:0:mute': true } })
    racks.push(id)
  }
  const rack = set.get(racks[0]!)
  const signature = rack.props._nsig as string
  const knob = `n:${signature}:0.0:OriginalSimpler:2`
  await hand.set({ id: rack.id, props: { [knob]: 0.25, [`c:${signature}:0.1.0:pan`]: -1 } })
  for (const target of [knob, `c:${signature}:0:volume`, '1']) {
    await hand.draw({ id: rack.parent!, target: `${rack.id}:${target}`, points: [[4, 0.5]] })
  }

  const grooveId = await hand.add({ type: 'groove', props: { name: 'Swing', timing: 50 } })
  const audio = await hand.addTracks({ kind: 'audio' })
  const take = await hand.add({ type: 'take', track: audio, props: { name: 'Take 2' } })
  await hand.addClips({
    track: audio,
    path: sample,
    props: { view: 'arrangement', start: 8, take },
  })
  await hand.addClips({ track: audio, path: sample, props: { view: 'arrangement', start: 32 } })
  const clip = await hand.addClips({
    track: audio,
    path: sample,
    props: { view: 'session', scene },
  })
  await hand.set({
    id: clip,
    props: {
      ...FOLLOW,
      grooveId,
      gain: 0.7,
      looping: false,
      startMarker: 1,
      fades: { in: 0.5, inCurve: [0.25, 0.5], xfadeIn: true },
      onsets: [[0.5, 1, 0]],
    },
  })
  for (const target of ['clip:gain', 'mixer:pan', `mixer:send:${send}:mod`]) {
    await hand.draw({ id: clip, target, points: [[1, 0.5]] })
  }
  const expr = { '-1': [[0, 10, 0.5, 0.5, 0.5, 0.5]], 74: [[0.25, 3, 0, 1, 0.25, 1]] }
  const notes = [{ pitch: 60, probability: 0.5, mute: true, velDev: 7, expr }]
  const played = await hand.addClips({
    track: first,
    notes,
    props: { view: 'arrangement', start: 64 },
  })
  await hand.draw({ id: played, target: 'midi:3', points: [[1, 64]] })
  await hand.group({ tracks: [audio] })

  const routed = { inType: `t:${first}`, inCh: 'Post FX', monitor: 0, noStop: [other] }
  const mixed = { volume: 0.02, [`send:${send}`]: 1, solo: true, delay: 5, xfade: 2, color: 7 }
  await hand.set({ id: audio, props: { ...routed, ...mixed } })
  await hand.set({ id: send, props: { pre: true } })
  await hand.set({ id: scene, props: { ...FOLLOW, tempo: 99.5, sigNum: 7, sigDen: 8 } })
  const tools = { 'nt:arp.rate': 3, 'nt:shape.level4': 0.5, 'nt:strum.bp0Time': 0.5 }
  await hand.set({ id: 'song', props: { ...tools, scaleName: 'Dorian', swing: 0.5, groove: 0.3 } })
  return racks
}
