// Why a render of a chain can't sound as the chain does in Live, whatever clip it plays.
import {
  SONG_ID,
  isFiniteNumber,
  isMaxObjectTarget,
  parseInnerId,
  parseMaxMap,
} from '@vantoro/core'
import type { Doc, DocNode } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import { isOff, storedPoints, targetOf } from '../base/nodes.ts'
import type { ChainPlugin } from '../chains/types.ts'
import { LIVE_FIRST_POINT } from './points.ts'
import type { InexactReason } from './types.ts'

export const GROOVE_WHY = 'the clip plays with a groove'

/** By plug-in id: those whose sound depends on what plays in Live. */
export const LIVE_ONLY_PLUGINS: ReadonlyMap<string, string> = new Map([
  ['67ddc641', 'masters only what plays in Live'],
])

/** Live's value of a side chain's source that is set to no input. */
const NO_INPUT_LABEL = 6411357
/** A Max mapping of this kind doesn't move its target. */
const WATCHING_MAP = 3

export const clipHasGroove = (clip: DocNode): boolean => Boolean(textProp(clip, 'groove'))

function liveOnlyWhy(pluginId: string, name: string): string | undefined {
  const why = LIVE_ONLY_PLUGINS.get(pluginId)
  return why && `${name} ${why}`
}

/** The first plug-in whose render isn't exact; `count` when all are. */
export const firstInexact = (exact: { inexact: readonly InexactReason[] }, count: number): number =>
  exact.inexact.length === 0 ? count : Math.min(...new Set(exact.inexact.map(({ index }) => index)))

/** The reasons that concern the plug-ins up to and including `upTo`, each once. */
export const inexactWords = (
  exact: { inexact: readonly InexactReason[] },
  upTo: number,
): string[] => [
  ...new Set(exact.inexact.filter(({ index }) => index <= upTo).map(({ why }) => why)),
]

/** Why the track plays notes that aren't in its clips. */
export function midiSourceOf(
  doc: Doc,
  trackId: string,
  tracks: readonly DocNode[] = doc.children(SONG_ID, 'track'),
): string | undefined {
  const route = `t:${trackId}`
  const sender = tracks.find(({ id, props }) => props.outType === route && id !== trackId)
  if (sender) return `the track “${textProp(sender, 'name') ?? 'another'}” sends it MIDI too`
  const track = doc.get(trackId)
  const monitors = textProp(track, 'inType')?.startsWith('t:') && track?.props.monitor === 0
  return monitors ? 'it plays the MIDI of another track (its input, monitored)' : undefined
}

export const midiFromOther = (doc: Doc, trackId: string): boolean =>
  midiSourceOf(doc, trackId) !== undefined

/** Whether the device's on switch is automated in the Arrangement. */
export const powerDrawn = (doc: Doc, { id, parent }: DocNode): boolean =>
  doc
    .children(parent ?? '', 'lane')
    .some(
      (lane) =>
        targetOf(lane) === `${id}:0` &&
        storedPoints(lane).some(([beat = 0]) => beat >= LIVE_FIRST_POINT),
    )

/** The ids of the devices whose knobs this device moves, as a Max device or an LFO does. */
export function devicesMovedBy({ props }: DocNode): string[] {
  return Object.keys(props).flatMap((key) => {
    const map = key.startsWith('mx:') || key.startsWith('nm:') ? parseMaxMap(props[key]) : null
    if (!map?.target || map.kind === WATCHING_MAP || isMaxObjectTarget(map.target)) return []
    return map.target.split(':', 1)
  })
}

export const movedWhy = (name: string): string => `a Max device or an LFO moves a knob of ${name}`

/** `moved` are the devices that any device of the song moves. */
export function pluginReasons(
  doc: Doc,
  plugins: readonly ChainPlugin[],
  moved: ReadonlySet<string>,
  powerCurves: boolean,
): InexactReason[] {
  const reasonsOf = ({ deviceId, name }: ChainPlugin): (string | false)[] => {
    const device = doc.get(deviceId)
    if (!device) {
      const isMoved = moved.has(parseInnerId(deviceId)?.rackId ?? '')
      return [isMoved && `a Max device or an LFO moves a knob of the rack ${name} is inside of`]
    }
    const sideChain = device.props['x:side_chain']
    const listens = isFiniteNumber(sideChain) && sideChain >= 0 && sideChain !== NO_INPUT_LABEL
    const isDrawn = powerDrawn(doc, device)
    return [
      moved.has(deviceId) && movedWhy(name),
      listens && `${name} listens to a side chain`,
      isOff(device.props['p:0']) && !(isDrawn && powerCurves) && `${name} is switched off`,
      isDrawn && !powerCurves && `${name}'s Device On is automated`,
    ]
  }
  return plugins.flatMap((plugin, index) =>
    [liveOnlyWhy(plugin.pluginId, plugin.name), ...reasonsOf(plugin)].flatMap((why) =>
      why ? [{ index, why }] : [],
    ),
  )
}
