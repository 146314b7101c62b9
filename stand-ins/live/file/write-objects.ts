// Clips, devices and grooves, as they stand in Sets and in files of their own.
import type { Point } from '@vantoro/core'
import { word } from '../set/objects.ts'
import type { Chain, Lane, LiveObject, Props } from '../set/objects.ts'
import { FileWriter, sorted } from './file-writer.ts'

/**
 * Writes clips, devices and grooves as nested elements, using the printer, the numbering and the
 * open Set that FileWriter provides. A clip brings its notes or its sample, then its envelopes. A
 * device brings its parameters, settings, sample and bytes, and then its chains, which can hold
 * further devices with chains of their own. Parameter names become tags by losing all but ASCII
 * letters and digits, with Band put before one that is then empty or starts with a digit: "1 Gain"
 * becomes Band1Gain.
 */
const tagOf = (name: string): string =>
  name.replace(/[^A-Za-z0-9]+/g, '').replace(/^(?=\d|$)/, 'Band')

export class ObjectWriter extends FileWriter {
  clip(clip: LiveObject): void {
    const { props, id } = clip
    const midi = props.kind === 'midi'
    // A clip without a start is written at time 0.
    const head = { Id: this.numbers.of(id), Time: (props.start as number | undefined) ?? 0 }
    this.xml.element(midi ? 'MidiClip' : 'AudioClip', head, () => {
      this.xml.value('Name', word(props.name))
      this.xml.value('Color', (props.color as number | null) ?? -1)
      this.settings(clip)
      if (midi) this.notes(id)
      else this.sample(props, clip.inside?.lost)
      const native = this.set.tree.lanesOf(id)
      // Envelopes that are objects of their own are reshaped into lanes, so that one call can
      // write them together with the clip's native lanes. They come first, and have no loop unless
      // `turns` says so.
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

  /**
   * Files group notes by pitch, so they are gathered by key first. Notes at 64, 60 and 64 make two
   * key tracks: 60 with one note, then 64 with two in order of their start. A clip without notes
   * still gets its empty elements.
   */
  protected notes(clip: string): void {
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

  protected sample({ _path, warps }: Props, lost?: string): void {
    const path = lost ?? _path
    // A lost path wins over the one in the props. With neither, the reference is left out, but the
    // warp markers are still written.
    if (typeof path === 'string') this.xml.element('SampleRef', {}, () => this.fileRef(path))
    this.xml.element('WarpMarkers', {}, () =>
      (warps as [number, number][]).forEach(([beat, second], i) =>
        this.xml.leaf('WarpMarker', { Id: i, SecTime: second, BeatTime: beat }),
      ),
    )
  }

  device(device: LiveObject): void {
    const { props, id, inside } = device
    const params = props.params as { n: string }[]
    this.xml.element(word(props.className), { Id: this.numbers.of(id) }, () => {
      // Parameter 0 is the device's switch. Any value but 0 counts as on, a missing one too.
      this.parameter('On', props['p:0'] !== 0, id, `${id}:0`)
      this.xml.leaf('LockedScripts')
      this.xml.value('UserName', word(props.name))
      this.xml.value('DeviceKind', word(props.kind))
      // The list keeps the full names in order, which the tags below can't, as tagOf drops
      // characters from them.
      this.xml.value('ParameterList', JSON.stringify(params))
      params.forEach(({ n }, i) => {
        // Index 0 was already written as `On`. Skipping it here, rather than cutting it from the
        // list, keeps `i` in step with the `p:` keys.
        if (i > 0) this.parameter(tagOf(n), props[`p:${i}`] as number, id, `${id}:${i}`)
      })
      this.settings(device)
      if (typeof props._path === 'string') {
        this.xml.element('SampleRef', {}, () => this.fileRef(word(props._path)))
      }
      for (const part of ['sound', 'blob', 'loop'] as const) {
        const bytes = inside?.[part]
        // An empty array still counts as present and gets its element; only a missing part is left
        // out.
        if (bytes) this.bytes(part, bytes)
      }
      if (inside?.chains) this.branches(inside.chains)
    })
  }

  protected bytes(part: string, bytes: Uint8Array): void {
    // Two hex digits a byte, in capitals: the bytes 10 and 255 become 0AFF.
    this.xml.data(`Device${part}`, Buffer.from(bytes).toString('hex').toUpperCase())
  }

  /**
   * Calls itself for a device that has chains, so racks can nest to any depth. Branches are
   * numbered afresh from 0 in each rack, and the devices in them get no `Id`, unlike those that
   * device() writes.
   */
  protected branches(chains: readonly Chain[]): void {
    this.xml.element('Branches', {}, () =>
      chains.forEach(({ name, devices }, i) =>
        this.xml.element('InstrumentBranch', { Id: i }, () => {
          this.xml.value('Name', name)
          this.xml.element('Devices', {}, () => {
            for (const device of devices) {
              this.xml.element(device.className, {}, () => {
                this.xml.value('UserName', device.name)
                if (device.kind) this.xml.value('DeviceKind', device.kind)
                if (device.sound) this.bytes('sound', device.sound)
                if (device.chains) this.branches(device.chains)
              })
            }
          })
        }),
      ),
    )
  }

  groove(groove: LiveObject): void {
    this.xml.element('Groove', {}, () => {
      this.xml.value('Name', word(groove.props.name))
      this.settings(groove)
      this.xml.leaf('SourceContext')
    })
  }
}
