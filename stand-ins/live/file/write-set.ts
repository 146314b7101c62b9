// The open Set as a file. Objects are numbered in the order in which they stand, so that two Sets with
// the same music make the same file, whatever ids they have in Live.
import { word } from '../set/objects.ts'
import { readFileSync, statSync } from 'node:fs'
import { basename } from 'node:path'
import { crc32, gzipSync } from 'node:zlib'
import type { Point } from '@vantoro/core'
import type { Chain, Lane, LiveObject, Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { renameTarget, renameValue } from '../set/references.ts'
import { formatOf } from '../install.ts'
import { Numbers } from './ids.ts'
import {
  MASTER_CONTROLS,
  SONG_CONTROLS,
  TRACK_CONTROLS,
  VOLUME,
  signatureNumber,
  type Control,
} from './mixer.ts'
import { routeToFile } from './routes.ts'
import { XmlWriter } from './xml.ts'

const TRACK_TAGS: Record<string, string> = {
  midi: 'MidiTrack',
  audio: 'AudioTrack',
  group: 'GroupTrack',
}
const EVENTS = { float: 'FloatEvent', bool: 'BoolEvent', enum: 'EnumEvent' }

/** What has a place of its own in the file; all else stands under its own name. */
const PLACED = new Set(
  `name nameOwn kind color group link frozen inType outType scene start take className params points
  target warps noStop volume pan panL panR mute xfade crossfader tempo groove sigNum sigDen view`.split(
    /\s+/,
  ),
)
const NAMED = /^[a-z][A-Za-z0-9._-]*$/

export interface SaveOptions {
  version: string
  minor: number
  /** Written by a Live without the Remote Script: nothing says which track is which. */
  older?: boolean
}

export class SetWriter {
  readonly xml = new XmlWriter()
  private readonly numbers = new Numbers()
  private readonly set: OpenSet
  private readonly options: SaveOptions

  constructor(set: OpenSet, options: SaveOptions) {
    this.set = set
    this.options = options
  }

  file(inside: () => void): string {
    const { version, minor } = this.options
    const head = {
      MajorVersion: 5,
      MinorVersion: formatOf(minor),
      SchemaChangeCount: 3,
      Creator: `Ableton Live ${version}`,
      Revision: '',
    }
    this.xml.element('Ableton', head, inside)
    return this.xml.toString()
  }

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

  private control(owner: string, { key, tag, target, write }: Control, props: Props): void {
    this.parameter(tag, write(props[key]!), owner, target)
  }

  private parameter(
    tag: string,
    value: string | number | boolean,
    owner: string,
    target: string,
  ): void {
    this.xml.element(tag, {}, () => {
      this.xml.value('Manual', value)
      this.xml.leaf('AutomationTarget', { Id: this.pointee(owner, target) })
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

  /** A device's own target names the device; the others are the same words on every track. */
  private pointee(owner: string, target: string): number {
    return this.numbers.of(/^(?:mixer|clip|midi):/.test(target) ? `${owner}\0${target}` : target)
  }

  private envelopes(list: string, tag: string, lanes: readonly Lane[]): void {
    this.xml.element(list, {}, () =>
      this.xml.element('Envelopes', {}, () => {
        const named = lanes.map((lane) => ({
          lane,
          name: renameTarget(lane.target, this.numbers.mark),
        }))
        named
          .toSorted((a, b) => (a.name < b.name ? -1 : 1))
          .forEach(({ lane }, i) => this.envelope(tag, i, lane))
      }),
    )
  }

  private envelope(tag: string, index: number, { parent, target, kind, points, loop }: Lane): void {
    this.xml.element(tag, { Id: index }, () => {
      this.xml.element('EnvelopeTarget', {}, () =>
        this.xml.value('PointeeId', this.pointee(parent, target)),
      )
      if (tag === 'ClipEnvelope') {
        this.xml.value('Control', renameTarget(target, this.numbers.mark))
        if (loop) this.xml.value('LoopPositions', loop.join(' '))
      }
      this.xml.element('Automation', {}, () =>
        this.xml.element('Events', {}, () =>
          points.forEach((point, id) => this.event(kind, id, point)),
        ),
      )
    })
  }

  private event(kind: Lane['kind'], id: number, [time, value, c1x, c1y, c2x, c2y]: Point): void {
    this.xml.leaf(EVENTS[kind], {
      Id: id,
      Time: time!,
      Value: kind === 'bool' ? value! >= 0.5 : value!,
      ...(c1x !== undefined && {
        CurveControl1X: c1x,
        CurveControl1Y: c1y!,
        CurveControl2X: c2x!,
        CurveControl2Y: c2y!,
      }),
    })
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
      .filter(({ props }) => props.view === 'arrangement' && props.take === take)
    this.xml.element('ArrangerAutomation', {}, () =>
      this.xml.element('Events', {}, () => {
        for (const clip of sorted(clips, 'start')) this.clip(clip)
      }),
    )
  }

  clip(clip: LiveObject): void {
    const { props, id } = clip
    const midi = props.kind === 'midi'
    const head = { Id: this.numbers.of(id), Time: (props.start as number | undefined) ?? 0 }
    this.xml.element(midi ? 'MidiClip' : 'AudioClip', head, () => {
      this.xml.value('Name', word(props.name))
      this.xml.value('Color', (props.color as number | null) ?? -1)
      this.settings(clip)
      if (midi) this.notes(id)
      else this.sample(props, clip.inside?.lost)
      const native = this.set.tree.lanesOf(id)
      const own = this.set.tree
        .children(id, 'envelope')
        .map(({ props: { target, points }, inside }): Lane => ({
          parent: id,
          target: word(target),
          kind: 'float',
          clip: true,
          points: points as Point[],
          loop: inside?.turns ?? null,
        }))
      this.envelopes('Envelopes', 'ClipEnvelope', [...own, ...native])
    })
  }

  private notes(clip: string): void {
    const keys = new Map<number, LiveObject[]>()
    for (const note of this.set.tree.children(clip, 'note')) {
      const pitch = note.props.pitch as number
      const notes = keys.get(pitch)
      if (notes) notes.push(note)
      else keys.set(pitch, [note])
    }
    this.xml.element('Notes', {}, () =>
      this.xml.element('KeyTracks', {}, () => {
        for (const [pitch, notes] of [...keys].toSorted(([a], [b]) => a - b)) {
          this.xml.element('KeyTrack', { Id: pitch }, () => {
            this.xml.element('Notes', {}, () => {
              for (const { id, props } of sorted(notes, 'start')) {
                this.xml.leaf('MidiNoteEvent', {
                  Time: props.start as number,
                  Duration: props.duration as number,
                  Velocity: props.velocity as number,
                  VelocityDeviation: props.velDev as number,
                  OffVelocity: props.relVel as number,
                  Probability: props.probability as number,
                  IsEnabled: !props.mute,
                  NoteId: this.numbers.of(id),
                  ...(props.expr !== null && { Expression: JSON.stringify(props.expr) }),
                })
              }
            })
            this.xml.value('MidiKey', pitch)
          })
        }
      }),
    )
  }

  private sample({ _path, warps }: Props, lost?: string): void {
    const path = lost ?? _path
    if (typeof path === 'string') this.xml.element('SampleRef', {}, () => this.fileRef(path))
    this.xml.element('WarpMarkers', {}, () =>
      (warps as [number, number][]).forEach(([beat, second], i) =>
        this.xml.leaf('WarpMarker', { Id: i, SecTime: second, BeatTime: beat }),
      ),
    )
  }

  private fileRef(path: string): void {
    let size = 0
    let crc = 0
    try {
      size = statSync(path).size
      // Live's own check of a file is 16 bits wide.
      crc = crc32(readFileSync(path)) & 0xffff
    } catch {
      // A file that is offline keeps its place in the Set.
    }
    this.xml.element('FileRef', {}, () => {
      this.xml.value('RelativePathType', 0)
      this.xml.value('RelativePath', basename(path))
      this.xml.value('Path', path)
      this.xml.value('Type', 2)
      this.xml.value('LivePackName', '')
      this.xml.value('LivePackId', '')
      this.xml.value('OriginalFileSize', size)
      this.xml.value('OriginalCrc', crc)
    })
  }

  device(device: LiveObject): void {
    const { props, id, inside } = device
    const params = props.params as { n: string }[]
    this.xml.element(word(props.className), { Id: this.numbers.of(id) }, () => {
      this.parameter('On', props['p:0'] !== 0, id, `${id}:0`)
      this.xml.leaf('LockedScripts')
      this.xml.value('UserName', word(props.name))
      this.xml.value('ParameterList', JSON.stringify(params))
      params.forEach(({ n }, i) => {
        if (i > 0) this.parameter(tagOf(n), props[`p:${i}`] as number, id, `${id}:${i}`)
      })
      this.settings(device)
      if (typeof props._path === 'string') {
        this.xml.element('SampleRef', {}, () => this.fileRef(word(props._path)))
      }
      for (const part of ['sound', 'blob', 'loop'] as const) {
        const bytes = inside?.[part]
        if (bytes) this.xml.data(`Device${part}`, Buffer.from(bytes).toString('hex').toUpperCase())
      }
      if (inside?.chains) this.branches(inside.chains)
    })
  }

  private branches(chains: readonly Chain[]): void {
    this.xml.element('Branches', {}, () =>
      chains.forEach(({ name, devices }, i) =>
        this.xml.element('InstrumentBranch', { Id: i }, () => {
          this.xml.value('Name', name)
          this.xml.element('Devices', {}, () => {
            for (const device of devices) {
              this.xml.element(device.className, {}, () => {
                this.xml.value('UserName', device.name)
                if (device.chains) this.branches(device.chains)
              })
            }
          })
        }),
      ),
    )
  }

  groove(groove: LiveObject): void {
    this.xml.element('Groove', { Id: this.numbers.of(groove.id) }, () => {
      this.xml.value('Name', word(groove.props.name))
      this.settings(groove)
      this.xml.leaf('SourceContext')
    })
  }

  /** All that has no place of its own, each value as JSON under its own name. */
  private settings({ type, props }: LiveObject): void {
    const keys = Object.keys(props).filter(
      (key) => !PLACED.has(key) && !/^(?:_|send:|sendOn:|p:)/.test(key),
    )
    for (const key of keys.toSorted()) {
      const value = JSON.stringify(renameValue(type, key, props[key]!, this.numbers.mark))
      if (NAMED.test(key)) this.xml.value(key[0]!.toUpperCase() + key.slice(1), value)
      else this.xml.leaf('Setting', { Name: key, Value: value })
    }
  }
}

const PLACED_TARGET = /^(?:mixer:[A-Za-z]+(?::[^:]+)?|[^:]+:\d+)$/

const tagOf = (name: string): string =>
  name.replace(/[^A-Za-z0-9]+/g, '').replace(/^(?=\d|$)/, 'Band')

const sorted = (objects: readonly LiveObject[], key: string): LiveObject[] =>
  objects.toSorted((a, b) => {
    const [x, y] = [a.props[key]!, b.props[key]!]
    return x < y ? -1 : x > y ? 1 : 0
  })

/** JSON as the Remote Script, a Python program, writes it: with a blank behind each colon and comma. */
function pythonJson(value: Record<string, unknown>): string {
  const members = Object.entries(value).map(
    ([key, member]) => `${JSON.stringify(key)}: ${JSON.stringify(member)}`,
  )
  return `{${members.join(', ')}}`
}

export const packSet = (set: OpenSet, options: SaveOptions): Buffer =>
  gzipSync(new SetWriter(set, options).wholeSet(), { level: 3 })
