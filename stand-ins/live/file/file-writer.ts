// What every part of a file is written with: numbers for the objects, parameters that automation can point
// at, envelopes, references to samples, and settings under their own names.
import { readFileSync, statSync } from 'node:fs'
import { basename } from 'node:path'
import { crc32 } from 'node:zlib'
import type { Point } from '@vantoro/core'
import { formatOf } from '../install.ts'
import type { Lane, LiveObject, Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { renameTarget, renameValue } from '../set/references.ts'
import { Numbers } from './ids.ts'
import type { Control } from './mixer.ts'
import { XmlWriter } from './xml.ts'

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

export const sorted = (objects: readonly LiveObject[], key: string): LiveObject[] =>
  objects.toSorted((a, b) => {
    const [x, y] = [a.props[key]!, b.props[key]!]
    return x < y ? -1 : x > y ? 1 : 0
  })

export class FileWriter {
  protected readonly xml = new XmlWriter()
  protected readonly numbers = new Numbers()
  protected readonly set: OpenSet
  protected readonly options: SaveOptions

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

  protected control(owner: string, { key, tag, target, write }: Control, props: Props): void {
    this.parameter(tag, write(props[key]!), owner, target)
  }

  protected parameter(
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

  /** A device's own target names the device; the others are the same words on every track. */
  protected pointee(owner: string, target: string): number {
    return this.numbers.of(/^(?:mixer|clip|midi):/.test(target) ? `${owner}\0${target}` : target)
  }

  protected envelopes(list: string, tag: string, lanes: readonly Lane[]): void {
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

  protected envelope(
    tag: string,
    index: number,
    { parent, target, kind, points, loop }: Lane,
  ): void {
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

  protected event(kind: Lane['kind'], id: number, [time, value, c1x, c1y, c2x, c2y]: Point): void {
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

  protected fileRef(path: string): void {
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

  /** All that has no place of its own, each value as JSON under its own name. */
  protected settings({ type, props }: LiveObject): void {
    const keys = Object.keys(props).filter(
      (key) =>
        !PLACED.has(key) &&
        !/^(?:_|send:|sendOn:|p:)/.test(key) &&
        // A knob of a layout that the rack has no more.
        !(props[key] === null && /^[cn]:/.test(key)),
    )
    for (const key of keys.toSorted()) {
      const value = JSON.stringify(renameValue(type, key, props[key]!, this.numbers.mark))
      if (NAMED.test(key)) this.xml.value(key[0]!.toUpperCase() + key.slice(1), value)
      else this.xml.leaf('Setting', { Name: key, Value: value })
    }
  }
}
