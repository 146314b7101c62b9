// Changes of tracks, return tracks and the Main track in words.
import { SONG_ID } from '../base/index.ts'
import type { Json } from '../base/index.ts'
import type { Doc, DocNode } from '../document/index.ts'
import { routingLabel } from './key-labels.ts'
import { label, place } from './node-labels.ts'
import { choice, entry, fmt, inQuotes } from './phrases.ts'

interface TrackChange {
  doc: Doc
  node: DocNode
  /** 'track “Bass”' */
  who: string
  value: Json | undefined
  prev: Json | undefined
}
type TrackLine = (change: TrackChange) => string | null

const MONITORING: readonly string[] = ['In', 'Auto', 'Off']
const CROSSFADER_SIDES: Readonly<Record<string, string>> = { 0: 'A', 2: 'B' }
const KINDS: Readonly<Record<string, string>> = { midi: 'a MIDI track', audio: 'an audio track' }

const isName = (value: Json | undefined): value is string =>
  typeof value === 'string' && value !== ''

const kindOf = (node: DocNode): string => (node.type === 'return' ? 'return track' : 'track')

const delay: TrackLine = ({ who }) => `changed the delay of ${who}`

function linked({ doc, node, who, value }: TrackChange): string {
  if (!isName(value)) return `unlinked ${who}`
  const others = doc
    .children(SONG_ID, 'track')
    .filter((track) => track.id !== node.id && track.props.link === value)
  return others.length > 0
    ? `linked ${who} with ${others.map((track) => label(track)).join(', ')}`
    : `linked ${who}`
}

const TRACK_LINES: Readonly<Record<string, TrackLine>> = {
  group: ({ doc, who, value }) =>
    typeof value === 'string' && doc.has(value)
      ? `put ${who} into ${label(doc.get(value))}`
      : `took ${who} out of its group`,
  frozen: ({ who, value }) => `${value ? 'froze' : 'unfroze'} ${who}`,
  kind: ({ node, value }) => {
    const kind = entry(KINDS, value)
    return kind ? `made ${label(node)} ${kind}` : null
  },
  nameOwn: ({ node, value, prev }) =>
    value === '' && isName(prev) ? `took the name off ${kindOf(node)} ${inQuotes(prev)}` : null,
  name: ({ node, value, prev }) => {
    // Without a name of its own a track shows the name that Live gives it: nobody renamed it.
    if (node.props.nameOwn === '') return null
    const old = isName(prev) ? `${kindOf(node)} ${inQuotes(prev)}` : `a ${kindOf(node)}`
    return `renamed ${old} to ${fmt(value)}`
  },
  mute: ({ who, value }) => `${value ? 'muted' : 'unmuted'} ${who}`,
  solo: ({ who, value }) => `${value ? 'soloed' : 'unsoloed'} ${who}`,
  volume: ({ who }) => `changed the volume of ${who}`,
  pan: ({ who }) => `changed the panning of ${who}`,
  panMode: ({ who, value }) =>
    `switched ${who} to ${value === 1 ? 'split-stereo' : 'stereo'} panning`,
  panL: ({ who }) => `changed the left split-stereo pan of ${who}`,
  panR: ({ who }) => `changed the right split-stereo pan of ${who}`,
  xfade: ({ who, value }) => {
    const side = entry(CROSSFADER_SIDES, value)
    return side ? `assigned ${who} to the crossfader's ${side}` : `took ${who} off the crossfader`
  },
  crossfader: () => 'moved the crossfader',
  inType: ({ doc, who, value }) => `routed the input of ${who} from ${routingLabel(doc, value)}`,
  outType: ({ doc, who, value }) => `routed the output of ${who} to ${routingLabel(doc, value)}`,
  inCh: ({ who, value }) =>
    value === '' ? null : `changed the input channel of ${who} to ${fmt(value)}`,
  outCh: ({ who, value }) =>
    value === '' ? null : `changed the output channel of ${who} to ${fmt(value)}`,
  monitor: ({ who, value }) => `set the monitoring of ${who} to ${choice(MONITORING, value)}`,
  noStop: ({ who }) => `changed the Stop buttons of ${who}`,
  color: ({ who }) => `recolored ${who}`,
  delay,
  delaySamples: delay,
  tuned: ({ who, value }) => `switched ${value === false ? 'on' : 'off'} Bypass Tuning of ${who}`,
  link: linked,
  info: ({ who }) => `edited the info text of ${who}`,
  pre: ({ who, value }) => `set ${who} to ${value ? 'Pre' : 'Post'}`,
}

function sendLine({ doc, who, value }: TrackChange, key: string): string | null {
  const [, family, returnId = ''] = /^(send|sendOn):(.*)$/s.exec(key) ?? []
  if (!family) return null
  const target = doc.get(returnId)
  if (family === 'sendOn') {
    const to = target ? label(target) : 'a return'
    return `switched ${value ? 'on' : 'off'} the send from ${who} to ${to}`
  }
  return target ? `changed the send to ${label(target)} on ${who}` : `changed a send on ${who}`
}

export function describeTrackKey(
  doc: Doc,
  node: DocNode,
  key: string,
  value: Json | undefined,
  prev: Json | undefined,
): string | null {
  const change: TrackChange = { doc, node, who: place(node), value, prev }
  const line = entry(TRACK_LINES, key)
  return line ? line(change) : (sendLine(change, key) ?? `edited ${change.who}`)
}
