// The open Set as a file. Objects are numbered in the order in which they stand, so that two Sets with
// the same music make the same file, whatever ids they have in Live.
import { gzipSync } from 'node:zlib'
import { word, type LiveObject, type Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { renameTarget } from '../set/references.ts'
import { sorted, type SaveOptions } from './file-writer.ts'
import {
  MASTER_CONTROLS,
  SONG_CONTROLS,
  TRACK_CONTROLS,
  VOLUME,
  signatureNumber,
  type Control,
} from './mixer.ts'
import { routeToFile } from './routes.ts'
import { ObjectWriter } from './write-objects.ts'

const TRACK_TAGS: Record<string, string> = {
  midi: 'MidiTrack',
  audio: 'AudioTrack',
  group: 'GroupTrack',
}

export class SetWriter extends ObjectWriter {
  wholeSet(): string {
    const { tree, song, record, server } = this.set
    const list = (key: string): LiveObject[] => tree.order(key).map((id) => tree.get(id)!)
    // Numbered before anything names them, so that their numbers say only where they stand.
    for (const { id } of [...list('scenes'), ...list('tracks'), ...list('returns')]) {
      this.numbers.of(id)
      for (const device of tree.order(`devices:${id}`)) this.numbers.of(device)
    }
    return this.file(() =>
      this.xml.element('LiveSet', {}, () => {
        this.xml.element('Tracks', {}, () => {
          for (const track of [...list('tracks'), ...list('returns')]) this.track(track)
        })
        this.main()
        this.xml.element('SendsPre', {}, () => {
          list('returns').forEach(({ props }, i) =>
            this.xml.leaf('SendPreBool', { Id: i, Value: props.pre === true }),
          )
        })
        this.xml.element('Scenes', {}, () => {
          for (const scene of list('scenes')) this.scene(scene)
        })
        this.settings(song)
        this.several('Locators', 'Locator', tree.children('song', 'locator'), 'time')
        this.xml.element('GroovePool', {}, () =>
          this.several('Grooves', 'Groove', tree.children('song', 'groove'), 'name'),
        )
        if (!this.options.older) this.viewData({ ...record }, server)
      }),
    )
  }

  /** The session that the Set belongs to, and the point it was saved at. */
  private viewData({ room, point }: Props, server: string | null): void {
    const data = {
      ...(room !== undefined && { kestrin: pythonJson({ room, server }) }),
      ...(point !== undefined && { 'kestrin.point': point }),
    }
    this.xml.value('ViewData', pythonJson(data))
  }

  private several(list: string, tag: string, objects: LiveObject[], by: string): void {
    this.xml.element(list, {}, () => {
      for (const object of sorted(objects, by)) {
        this.xml.element(tag, { Id: this.numbers.of(object.id) }, () => {
          this.xml.value('Name', word(object.props.name))
          this.settings(object)
        })
      }
    })
  }

  private scene(scene: LiveObject): void {
    const { name, color, tempo } = scene.props
    this.xml.element('Scene', { Id: this.numbers.of(scene.id) }, () => {
      this.xml.value('Name', word(name))
      this.xml.value('Color', (color as number | null) ?? -1)
      this.xml.value('Tempo', (tempo as number | null) ?? 120)
      this.xml.value('IsTempoEnabled', tempo !== null)
      this.settings(scene)
    })
  }

  private track(track: LiveObject): void {
    const { props, id } = track
    const tag = track.type === 'return' ? 'ReturnTrack' : TRACK_TAGS[word(props.kind)]!
    this.xml.element(tag, { Id: this.numbers.of(id) }, () => {
      this.xml.element('Name', {}, () => {
        this.xml.value('EffectiveName', word(props.name))
        this.xml.value('UserName', word(props.nameOwn))
      })
      this.xml.value('Color', (props.color as number | null) ?? -1)
      this.xml.value('TrackGroupId', props.group ? this.numbers.of(word(props.group)) : -1)
      this.xml.value('LinkedTrackGroupId', (props.link as string | null) ?? -1)
      if (track.type === 'track') this.xml.value('Freeze', props.frozen === true)
      this.xml.value('ViewData', this.options.older ? '{}' : pythonJson({ 'kestrin.id': id }))
      this.settings(track)
      this.envelopes('AutomationEnvelopes', 'AutomationEnvelope', this.set.tree.lanesOf(id))
      if (track.type === 'track') this.takes(track)
      this.chain(track, TRACK_CONTROLS, () => this.sequencer(track))
    })
  }

  private main(): void {
    const master = this.set.get('master')
    this.xml.element('MainTrack', {}, () => {
      this.xml.element('Name', {}, () => this.xml.value('EffectiveName', 'Main'))
      this.xml.value('Color', (master.props.color as number | null) ?? -1)
      this.settings(master)
      this.envelopes('AutomationEnvelopes', 'AutomationEnvelope', this.set.tree.lanesOf(master.id))
      this.chain(master, MASTER_CONTROLS, () => {})
    })
  }

  private chain(track: LiveObject, controls: readonly Control[], sequencer: () => void): void {
    const { props, id } = track
    this.xml.element('DeviceChain', {}, () => {
      for (const way of ['In', 'Out'] as const) {
        const route = props[way === 'In' ? 'inType' : 'outType']
        if (route === undefined) continue
        this.xml.element(`Audio${way}putRouting`, {}, () =>
          this.xml.value(
            'Target',
            routeToFile(word(route), way, (other) => this.numbers.of(other)),
          ),
        )
      }
      this.xml.element('Mixer', {}, () => {
        for (const control of controls) this.control(id, control, props)
        if (id === 'master') this.songControls()
        else this.sends(track)
        this.otherControls(id)
      })
      sequencer()
      this.xml.element('DeviceChain', {}, () =>
        this.xml.element('Devices', {}, () => {
          for (const device of this.set.tree.order(`devices:${id}`))
            this.device(this.set.get(device))
        }),
      )
    })
  }

  private songControls(): void {
    const { props } = this.set.song
    for (const control of SONG_CONTROLS) this.control('master', control, props)
    const signature = signatureNumber(Number(props.sigNum), Number(props.sigDen))
    this.parameter('TimeSignature', signature, 'master', 'mixer:TimeSignature')
  }

  private sends({ id, props }: LiveObject): void {
    this.xml.element('Sends', {}, () => {
      this.set.tree.order('returns').forEach((to, i) =>
        this.xml.element('TrackSendHolder', { Id: i }, () => {
          this.parameter('Send', VOLUME.write(props[`send:${to}`] ?? 0), id, `mixer:send:${to}`)
          this.xml.value('EnabledByUser', props[`sendOn:${to}`] === true)
        }),
      )
    })
  }

  /** What is automated and has no place of its own here, such as a knob inside a rack. */
  private otherControls(owner: string): void {
    const others = this.set.tree.lanesOf(owner).filter(({ target }) => !PLACED_TARGET.test(target))
    for (const { target } of others) {
      const name = renameTarget(target, this.numbers.mark)
      this.xml.element('OtherControl', { Name: name }, () =>
        this.xml.leaf('AutomationTarget', { Id: this.pointee(owner, target) }),
      )
    }
  }

  private takes(track: LiveObject): void {
    this.xml.element('TakeLanes', {}, () => {
      for (const id of this.set.tree.order(`takes:${track.id}`)) {
        const take = this.set.get(id)
        this.xml.element('TakeLane', { Id: this.numbers.of(id) }, () => {
          this.xml.value('Name', word(take.props.name))
          this.settings(take)
          this.arranged(track, id)
        })
      }
    })
  }

  private sequencer(track: LiveObject): void {
    if (track.type !== 'track') return
    this.xml.element('MainSequencer', {}, () => {
      const slots = new Map(
        this.set.tree.children(track.id, 'clip').map((clip) => [clip.props.scene, clip]),
      )
      const noStop = track.props.noStop as string[]
      this.xml.element('ClipSlotList', {}, () =>
        this.set.tree.order('scenes').forEach((scene, i) => {
          const clip = slots.get(scene)
          this.xml.element('ClipSlot', { Id: i }, () => {
            if (clip) this.xml.element('Value', {}, () => this.clip(clip))
            this.xml.value('HasStop', !noStop.includes(scene))
          })
        }),
      )
      this.arranged(track, undefined)
    })
  }

  private arranged(track: LiveObject, take: string | undefined): void {
    const clips = this.set.tree
      .children(track.id, 'clip')
      .filter(({ props }) => props.view === 'arrangement' && (props.take ?? undefined) === take)
    this.xml.element('ArrangerAutomation', {}, () =>
      this.xml.element('Events', {}, () => {
        for (const clip of sorted(clips, 'start')) this.clip(clip)
      }),
    )
  }
}

const PLACED_TARGET = /^(?:mixer:[A-Za-z]+(?::[^:]+)?|[^:]+:\d+)$/

/** JSON as the Remote Script, a Python program, writes it: with a blank behind each colon and comma. */
function pythonJson(value: Record<string, unknown>): string {
  const members = Object.entries(value).map(
    ([key, member]) => `${JSON.stringify(key)}: ${JSON.stringify(member)}`,
  )
  return `{${members.join(', ')}}`
}

export const packSet = (set: OpenSet, options: SaveOptions): Buffer =>
  gzipSync(new SetWriter(set, options).wholeSet(), { level: 3 })
