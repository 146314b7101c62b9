// Where sound and notes come from and go to, as files write it.
import { asText, type LiveObject, type Props } from '../set/objects.ts'
import type { XmlElement } from './xml.ts'

type Way = 'In' | 'Out'
type Signal = 'Audio' | 'Midi'

/** The `Id` and the name that a track has in the file. */
export type TrackInFile = (id: string) => { number: number; name: string } | undefined

const NAMED: Record<string, readonly [target: string, shown: string]> = {
  main: ['Main', 'Main'],
  group: ['GroupTrack', 'Group'],
  resampling: ['Resampling', 'Resampling'],
}
const EXTERNAL: Record<string, readonly [target: string, shown: string]> = {
  AudioIn: ['External/S0', 'Ext. In'],
  AudioOut: ['External/S0', 'Ext. Out'],
  MidiIn: ['External.All/-1', 'Ext: All Ins'],
  MidiOut: ['External.All/-1', 'Ext. Out'],
}
const TAPS: Record<string, string> = { 'Pre FX': 'PreFxOut', 'Post FX': 'PostFxOut' }

export function fillRouting(routing: XmlElement, target: string, upper: string, lower = ''): void {
  routing.put({ Target: target, UpperDisplayString: upper, LowerDisplayString: lower })
  routing.make('MpeSettings').put({ ZoneType: 0, FirstNoteChannel: 1, LastNoteChannel: 15 })
}

/** A track has four routings, of which the script reports the two that count for its kind. */
function signalOf({ kind, _audioOut }: Props, way: Way): Signal {
  return (way === 'In' ? kind === 'midi' : _audioOut === false) ? 'Midi' : 'Audio'
}

function targetOf(
  route: string,
  channel: string,
  port: string,
  trackInFile: TrackInFile,
): readonly [target: string, shown: string] {
  const track = route.startsWith('t:') ? trackInFile(route.slice(2)) : undefined
  if (track) {
    const tap = port.endsWith('Out') ? 'TrackIn' : (TAPS[channel] ?? 'TrackOut')
    return [`Track.${track.number}/${tap}`, track.name]
  }
  if (route === 'ext') return EXTERNAL[port]!
  const none = route.startsWith('none:') ? route.replace('none:', 'None.') : 'None'
  return NAMED[route] ?? [none, port === 'MidiOut' ? 'None' : 'No Output']
}

export function writeRoutings(chain: XmlElement, track: LiveObject, inFile: TrackInFile): void {
  const { props, type } = track
  const unused: Record<string, string> = {
    AudioOut: type === 'master' ? 'ext' : props.group ? 'group' : 'main',
    MidiOut: 'none',
  }
  for (const way of ['In', 'Out'] as const) {
    for (const signal of ['Audio', 'Midi'] as const) {
      const [port, side] = [signal + way, way.toLowerCase()]
      const counts = type !== 'master' && signal === signalOf(props, way)
      const route = counts ? asText(props[`${side}Type`]) : (unused[port] ?? 'ext')
      const channel = counts ? asText(props[`${side}Ch`]) : ''
      const [target, shown] = targetOf(route, channel, port, inFile)
      fillRouting(chain.make(`${port}putRouting`), `${port}/${target}`, shown, channel)
    }
  }
}

function routeOf(target: string, idOf: (number: string) => string | undefined): string {
  const [, place = ''] = target.split('/')
  const track = place.startsWith('Track.') ? idOf(place.slice(6)) : null
  if (track !== null) return track === undefined ? 'none' : `t:${track}`
  if (place.startsWith('None')) return place.replace('None', 'none').replace('.', ':')
  if (place === 'Master') return 'main'
  return Object.keys(NAMED).find((route) => NAMED[route]![0] === place) ?? 'ext'
}

export function readRoutings(
  chain: XmlElement,
  track: Props,
  idOf: (number: string) => string | undefined,
): Props {
  const props: Props = {}
  for (const way of ['In', 'Out'] as const) {
    const routing = chain.at(`${signalOf(track, way)}${way}putRouting`)
    if (!routing) continue
    props[`${way.toLowerCase()}Type`] = routeOf(routing.valueAt('Target') ?? '', idOf)
    props[`${way.toLowerCase()}Ch`] = routing.valueAt('LowerDisplayString') ?? ''
  }
  return props
}

/** By what the keys begin with. */
const PORTS = {
  audio_inputs: 'InRoutings',
  audio_outputs: 'OutRoutings',
  midi_inputs: 'MidiInRoutings',
  midi_outputs: 'MidiOutRoutings',
}

/** What a device says of where its sound and notes come from and go to: by name, as Live shows it. */
export function deviceRoutings(device: XmlElement): Props {
  const props: Props = {}
  const read = (prefix: string, routing: XmlElement | undefined, none = 'No Input'): void => {
    const isNone = routing?.valueAt('Target')?.endsWith('/None') ?? true
    const shown = (side: string): string => routing?.valueAt(`${side}DisplayString`) ?? ''
    props[`x:${prefix}routing_type`] = isNone ? none : shown('Upper')
    props[`x:${prefix}routing_channel`] = isNone ? '' : shown('Lower')
  }
  if (device.tag === 'Compressor2') read('input_', device.at('SideChain/RoutedInput/Routable'))
  for (const [port, list] of Object.entries(PORTS)) {
    const none = port.endsWith('inputs') ? 'No Input' : 'No Output'
    for (const [i, slot] of device.under(`Routables/${list}`).entries())
      read(`${port}.${i}.`, slot.at('Routable'), none)
  }
  return props
}

/**
 * Side chains name tracks by the number that they have in one file. In a device that is kept they name
 * them by id; a routing to a track that `rename` doesn't know leads nowhere.
 */
export function renameRoutedTracks(
  device: XmlElement,
  rename: (track: string) => string | number | undefined,
): void {
  device.walk((routing) => {
    if (routing.tag !== 'Routable') return
    const parts = /^(\w+)\/Track\.([^/]+)(.*)$/.exec(routing.valueAt('Target') ?? '')
    if (!parts) return
    const track = rename(parts[2]!)
    if (track === undefined) fillRouting(routing, `${parts[1]}/None`, 'No Output')
    else routing.put({ Target: `${parts[1]}/Track.${track}${parts[3]}` })
  })
}
