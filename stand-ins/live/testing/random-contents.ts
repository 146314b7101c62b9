// Random work of a person on what devices hold: sounds, racks, Max data, loops, grooves and samples.
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { SeededRandom } from '@vantoro/core/testing'
import { chainsByPath } from '../actions/racks.ts'
import { isPluginClass } from '../devices/contents.ts'
import { innerDevices } from '../devices/inside-racks.ts'
import type { Live } from '../live.ts'
import { Refusal, asText } from '../set/objects.ts'
import type { InnerDevice, LiveObject } from '../set/objects.ts'

type Edit = () => Promise<unknown>

/** Makes one such edit, or adds a device to make them in. New samples are written into `folder`. */
export async function randomContentEdit(
  live: Live,
  random: SeededRandom,
  folder: string,
): Promise<void> {
  const { tree } = live.set
  const hand = live.do
  const text = (): string => `take ${random.int(1e9)}`
  /** Many chains are never named. */
  const ofOneInTwo = (name: string): string => (Number(name.at(-1)) % 2 === 0 ? name : '')
  const sample = (): string => {
    const name = text()
    const path = join(folder, `${name}.wav`)
    mkdirSync(folder, { recursive: true })
    writeFileSync(path, name)
    live.wrote(path)
    return path
  }
  const plugins = live.rig.plugins
  const effect = (): InnerDevice =>
    random.pick([
      { className: 'Reverb', name: 'Reverb' },
      ...plugins.map((name) => ({ className: 'PluginDevice', name })),
    ])
  const simpler = (): InnerDevice => ({
    className: 'OriginalSimpler',
    name: 'Simpler',
    path: sample(),
  })

  const pickSound = async (plugin: { id: string; inner?: string }): Promise<void> => {
    await hand.openWindow(plugin)
    await hand.pickSound({ ...plugin, sound: text() })
    await hand.openWindow({ ...plugin, open: false })
  }

  const rackEdits = ({ id, props, inside }: LiveObject): Edit[] => {
    const chains = inside?.chains ?? []
    const devices = () => (props.kind === 'instrument' ? [simpler()] : [effect()])
    const edits: Edit[] = [
      () => hand.addChain({ id, chain: { name: ofOneInTwo(text()), devices: devices() } }),
    ]
    const [path, chain] = random.shuffle([...chainsByPath(chains)])[0] ?? []
    const end = `${path}.${chain?.devices.length}`
    if (chain) edits.push(() => hand.addInner({ id, at: end, device: effect() }))
    for (const [at, { className }] of random.shuffle(innerDevices(chains)).slice(0, 1)) {
      const within = at.slice(0, at.lastIndexOf('.'))
      const isAlone = chainsByPath(chains).get(within)?.devices.length === 1
      edits.push(() =>
        isAlone ? hand.eraseChain({ id, chain: within }) : hand.eraseInner({ id, at }),
      )
      if (className === 'OriginalSimpler')
        edits.push(() => hand.dropSample({ id, inner: at, path: sample() }))
      else edits.push(() => hand.moveInner({ id, from: at, to: end }))
      if (isPluginClass(className)) edits.push(() => pickSound({ id, inner: at }))
    }
    return edits
  }
  const editsOf = (device: LiveObject): Edit[] => {
    const { id, props } = device
    const className = asText(props.className)
    if (className.endsWith('GroupDevice')) return rackEdits(device)
    if ('_pstate' in props) return [() => pickSound({ id })]
    if (className === 'OriginalSimpler') return [() => hand.dropSample({ id, path: sample() })]
    if (className === 'Looper')
      return [() => hand.recordLoop(random() < 0.7 ? { id, audio: text() } : { id })]
    if (!('_blobsig' in props)) return []
    return [
      () =>
        hand.drawData({
          id,
          data: random() < 0.8 ? JSON.stringify({ curve: [random(), random()] }) : '',
        }),
    ]
  }

  const track = random.pick(tree.order('tracks'))
  const scene = random.pick(tree.order('scenes'))
  const additions: Edit[] = [
    ...plugins.map((device) => () => hand.load({ track, device, plugin: true })),
    () => hand.load({ track, device: random.pick(['Looper', 'Simpler']) }),
    () =>
      hand.load({
        track,
        device: 'Audio Effect Rack',
        chains: [{ name: 'A', devices: [effect()] }],
      }),
    () =>
      hand.load({ track, device: 'Drum Rack', chains: [{ name: 'Kick', devices: [simpler()] }] }),
    () => hand.loadMax({ track, name: 'Shaper' }),
    () => hand.add({ type: 'groove', props: { name: text() } }),
    () =>
      hand.addClips({ track, props: { view: 'session', kind: 'audio', scene }, path: sample() }),
  ]
  const devices = Array.from(tree.all()).filter(({ type }) => type === 'device')
  const changes = devices.flatMap(editsOf)
  try {
    await random.pick(changes.length > 0 && random() < 0.7 ? changes : additions)()
  } catch (error) {
    if (!(error instanceof Refusal)) throw error
  }
}
