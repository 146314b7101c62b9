// Small Sets written by hand, and what another Live would make of a Set's ids.
export const value = (tag: string, text: string | number): string => `<${tag} Value="${text}"/>`

export const knob = (tag: string, manual: string | number, id: number): string =>
  `<${tag}>${value('LomId', 0)}${value('Manual', manual)}<AutomationTarget Id="${id}"/></${tag}>`

export const device = (tag: string, id: number, members = ''): string =>
  `<${tag} Id="${id}"><On>${value('Manual', 'true')}</On><LockedScripts/>${members}</${tag}>`

export interface TrackWish {
  name: string
  /** The session's id. */
  id?: string
  tag?: string
  number?: number
  group?: number
  devices?: string
  sends?: number[]
  members?: string
}

export function track(wish: TrackWish): string {
  const { name, id, tag = 'MidiTrack', number = 0, group = -1, devices = '', sends = [] } = wish
  const holders = sends.map(
    (send, n) =>
      `<TrackSendHolder Id="${n}"><Send>${value('Manual', send)}</Send>${value('EnabledByUser', 'true')}</TrackSendHolder>`,
  )
  return `<${tag} Id="${number}">
    <Name>${value('EffectiveName', name)}</Name>${value('TrackGroupId', group)}
    ${value('ViewData', id ? `{&quot;kestrin.id&quot;: &quot;${id}&quot;}` : '{}')}${wish.members ?? ''}
    <DeviceChain>
      ${device('Mixer', 0, `<Sends>${holders.join('')}</Sends>`)}
      <DeviceChain><Devices>${devices}</Devices></DeviceChain>
    </DeviceChain>
  </${tag}>`
}

export const liveSet = (tracks: TrackWish[], members = '', live = '12.2'): string =>
  `<?xml version="1.0"?><Ableton MajorVersion="5" MinorVersion="12.0_12203" Creator="Ableton Live ${live}">
    <LiveSet><Tracks>${tracks.map(track).join('')}</Tracks>${members}</LiveSet>
  </Ableton>`

/** Every id is another, and their order is reversed. */
export function renumbered(xml: string): string {
  const other = (id: string): string => String(90_000_000 - Number(id))
  return xml
    .replace(/(?<= (?:Id|NoteId)=")\d+/g, other)
    .replace(/(?<=<(?:PointeeId|(?:Linked)?TrackGroupId|(?:Default)?GrooveId) Value=")\d+/g, other)
    .replace(/(?<=LomId(?:View)?(?: Value)?=")[1-9]\d*/g, other)
    .replace(/(?<=<Target Value="\w+\/)Track\.[^"]*/g, (target) => target.replace(/\d+/g, other))
}
