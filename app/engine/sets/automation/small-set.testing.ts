// A Set file in the shape that Live writes, with just enough in it for tests of automation.
import { IdMap, Shadow } from '../../live/index.ts'
import { PLAYER_CLASS_ID } from '../presets/index.ts'

const knob = (name: string, id: number, attrs = ''): string =>
  `<${name}${attrs}><Manual Value="0" /><AutomationTarget Id="${id}" /></${name}>`
const send = (holder: number, id: number): string =>
  `<TrackSendHolder Id="${holder}">${knob('Send', id)}</TrackSendHolder>`
const envelope = (pointee: number, events: string): string =>
  `<AutomationEnvelope Id="7"><EnvelopeTarget><PointeeId Value="${pointee}" /></EnvelopeTarget>` +
  `<Automation><Events>${events}</Events></Automation></AutomationEnvelope>`
const event = (time: number, value: unknown, type = 'Float', more = ''): string =>
  `<${type}Event Id="9" Time="${time}" Value="${String(value)}"${more} />`
const track = (tag: string, name: string, envelopes: string, mixer: string, devices = ''): string =>
  `<${tag} Id="1"><Name><EffectiveName Value="${name}" /></Name><AutomationEnvelopes>\n` +
  `\t\t${envelopes ? `<Envelopes>${envelopes}</Envelopes>` : '<Envelopes />'}\n</AutomationEnvelopes>` +
  `<DeviceChain><Mixer>${mixer}</Mixer><DeviceChain><Devices>${devices}</Devices></DeviceChain></DeviceChain></${tag}>`

export const FIRST = -63_072_000

const PLAYER_UID = PLAYER_CLASS_ID.map((word, i) => `<Fields.${i} Value="${word | 0}" />`).join(
  '\n',
)
const PLAYER =
  `<PluginDevice Id="5">${knob('On', 23)}<PluginDesc><Vst3PluginInfo Id="0"><Uid>${PLAYER_UID}</Uid>` +
  '</Vst3PluginInfo></PluginDesc></PluginDevice>'

const RACK =
  '<AudioEffectGroupDevice Id="4"><Branches><AudioEffectBranch Id="6" /><AudioEffectBranch Id="3"><Devices>' +
  '<MxDeviceAudioEffect Id="8"><ParameterList><MxDEnumParameter Id="5" />' +
  `<MxDFloatParameter Id="6">${knob('Timeable', 20)}</MxDFloatParameter></ParameterList></MxDeviceAudioEffect>` +
  `</Devices></AudioEffectBranch></Branches><ReturnBranches><ReturnBranch Id="2">${knob('Volume', 21)}` +
  `</ReturnBranch></ReturnBranches><Band />${knob('Band', 22)}</AudioEffectGroupDevice>`

export const SMALL_SET = [
  '<?xml version="1.0"?>\n<Ableton Creator="Ableton Live 12.4"><LiveSet><Tracks>',
  track(
    'MidiTrack',
    'Kéys &amp; Pads',
    envelope(13, event(4, 1, 'Float', ' CurveControl1X="0.2"') + event(FIRST, 0.5)) +
      envelope(11, event(0, true, 'Bool')) +
      envelope(30, event(2, 3, 'Enum')),
    `${knob('Volume', 10)}${knob('Speaker', 11)}<Sends>${send(5, 12)}${send(0, 13)}</Sends>`,
    `${PLAYER}${RACK}<Eq8 Id="1">${knob('Mode', 30)}</Eq8>`,
  ),
  track('ReturnTrack', 'A', '', knob('Volume', 40)),
  track('ReturnTrack', 'B', '', knob('Volume', 41)),
  '</Tracks>',
  track(
    'MainTrack',
    'Main',
    envelope(50, event(FIRST, 201, 'Enum')) + envelope(51, event(FIRST, 120) + event(8, 90)),
    knob('TimeSignature', 50) + knob('Tempo', 51) + knob('Volume', 52),
  ),
  '</LiveSet></Ableton>\n',
].join('\n')

/** The Live that has this Set open. Its script doesn't list the Player, and the second device is no longer the file's. */
export function liveOfSmallSet(): { shadow: Shadow; ids: IdMap } {
  const shadow = Shadow.from({
    nodes: [
      { id: 'liveKeys', type: 'track', parent: 'song', props: { name: 'Kéys & Pads' } },
      { id: 'retA', type: 'return', parent: 'song', props: { name: 'A' } },
      { id: 'retB', type: 'return', parent: 'song', props: { name: 'B' } },
      {
        id: 'rack',
        type: 'device',
        parent: 'liveKeys',
        props: { className: 'AudioEffectGroupDevice' },
      },
      { id: 'verb', type: 'device', parent: 'liveKeys', props: { className: 'Reverb' } },
    ],
    orders: {
      tracks: ['liveKeys'],
      returns: ['retA', 'retB'],
      'devices:liveKeys': ['rack', 'verb'],
    },
  })
  return { shadow, ids: IdMap.from([['liveKeys', 'keys']]) }
}
