// Finds the lacking plug-ins that get their input from Live itself, and so can't be rendered from notes:
// behind Live's own devices, on audio tracks and buses, and inside racks.
import { innerPluginId } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { textProp } from '../../../context/index.ts'
import {
  livePlayerAnywhereReady,
  livePlayerBusesReady,
  livePlayerRacksReady,
} from '../../../live/index.ts'
import {
  busKindOf,
  deviceOwners,
  innerNameHere,
  innerSoundsOf,
  isPluginDevice,
  midiEffectsWay,
} from '../../../render/index.ts'
import type { BusKind } from '../../../render/index.ts'
import { playerFxMissingMessage } from '../../messages/index.ts'
import type { RenderScope } from '../scope.ts'
import { playerHere } from './choose-chains.ts'
import type { Places } from './choose-chains.ts'
import { effectSpot, instrumentSpot } from './stand-ins.ts'
import type { LimitedStandIn, StandIn } from './stand-ins.ts'

const WHY: Record<BusKind | 'audio' | 'notes' | 'afterNotes', string> = {
  audio: "it works on the track's audio clips as Live plays them",
  group: "it works on what the group's tracks play together",
  return: 'it works on what the tracks send to this return',
  main: 'it works on the whole song as Live plays it',
  notes: 'a MIDI effect before it changes the notes it plays',
  afterNotes: 'a MIDI effect before the instrument changes the notes it plays',
}

const comesAfter = (device: DocNode, unnamed: string): string =>
  `it comes after ${textProp(device, 'name') || unnamed}, which only Live plays`

/** A track, group, return or the master that Live has. */
interface Owner {
  id: string
  bus: BusKind | undefined
  midi: boolean
  devices: DocNode[]
  /** The first device that makes its sound. */
  first: number
}

/** Adds the limited stand-ins to those that are chosen already. */
export class LimitedChooser {
  private readonly scope: RenderScope
  private readonly places: Places
  private readonly chosen: Map<string, StandIn>

  constructor(scope: RenderScope, places: Places, chosen: Map<string, StandIn>) {
    this.scope = scope
    this.places = places
    this.chosen = chosen
  }

  choose(): void {
    const { doc } = this.scope.ctx.client
    const owners = deviceOwners(doc).flatMap(({ id, props }): Owner[] => {
      const devices = doc.children(id, 'device')
      const midi = props.kind === 'midi'
      const first = midi ? devices.findIndex((device) => device.props.kind === 'instrument') : 0
      return first >= 0 && this.scope.here.live(id)
        ? [{ id, bus: busKindOf(doc, id), midi, devices, first }]
        : []
    })
    const lacking = owners.filter(({ devices }) => devices.some((device) => this.isLacked(device)))
    for (const owner of lacking) {
      if (owner.midi) this.onMidiTrack(owner)
      else if (!owner.bus) this.effectRuns(owner, 0, WHY.audio)
    }
    for (const owner of lacking) if (owner.bus) this.effectRuns(owner, 0, WHY[owner.bus])
    for (const owner of owners) {
      for (const rack of owner.devices.slice(owner.first)) this.insideRack(owner, rack)
    }
  }

  private isLacked(device: DocNode): boolean {
    return isPluginDevice(device) && !this.scope.here.plays(device.id)
  }

  /** The place after the last of the devices from `start` on that fit. */
  private endOf(
    devices: readonly DocNode[],
    start: number,
    fits: (device: DocNode) => boolean,
  ): number {
    const end = devices.findIndex((device, i) => i >= start && !fits(device))
    return end < 0 ? devices.length : end
  }

  private onMidiTrack(owner: Owner): void {
    const { id, devices, first } = owner
    const instrument = devices[first]!
    const why = comesAfter(instrument, 'an instrument')
    if (!isPluginDevice(instrument)) return this.effectRuns(owner, first + 1, why)
    if (typeof midiEffectsWay(this.scope.ctx.client.doc, devices, first) !== 'string') {
      // The plug-ins in a row from the instrument on are the render chain's.
      return this.effectRuns(owner, this.endOf(devices, first, isPluginDevice), why)
    }
    const end = this.endOf(devices, first, (device) => this.isLacked(device))
    if (end > first && playerHere(this.scope).instrument && this.isFree(id)) {
      const run = devices.slice(first, end).map((device) => device.id)
      this.chosen.set(id, {
        ...instrumentSpot(id),
        limited: true,
        devices: run,
        why: WHY.notes,
        bus: false,
      })
    }
    this.effectRuns(owner, Math.max(end, first + 1), WHY.afterNotes)
  }

  private effectRuns(owner: Owner, start: number, firstWhy: string): void {
    const { devices } = owner
    let why = firstWhy
    for (let at = start; at < devices.length;) {
      const device = devices[at]!
      const end = this.endOf(devices, at, (one) => this.isLacked(one))
      if (end > at) {
        const run = devices.slice(at, end).map(({ id }) => id)
        const after = run.findLast((id) => this.scope.here.isSilent(id)) ?? devices[at - 1]?.id
        this.addEffect(owner, after, { devices: run, why })
      } else if (!isPluginDevice(device)) why = comesAfter(device, 'a device')
      at = Math.max(end, at + 1)
    }
  }

  private insideRack(owner: Owner, rack: DocNode): void {
    const { ctx, here } = this.scope
    const rackIsEmpty = this.places.cameEmpty(rack.id, effectSpot(owner.id, rack.id).key)
    // Reading a rack's keys is the costly part of a pass: only for one in which Live has plug-ins.
    if (!rackIsEmpty && !here.live(rack.id)?.props._np) return
    for (const { path, kind } of innerSoundsOf(rack)) {
      const id = innerPluginId(rack.id, path)
      const instrument = kind === 'instrument'
      if (!id || kind === 'midi_effect' || (instrument && owner.bus)) continue
      if (rackIsEmpty ? !instrument : here.plays(id)) continue
      // Behind an empty rack is one place, for the first of its instruments.
      this.addEffect(owner, rackIsEmpty ? rack.id : id, {
        devices: [id],
        why: `it is inside ${textProp(rack, 'name') || 'a rack'}, and what comes before it there only Live plays`,
        inner: {
          name: innerNameHere(ctx, rack.id, path) ?? 'the plug-in',
          instrument,
          rackIsEmpty,
        },
      })
    }
  }

  private addEffect(
    { id, bus, midi }: Owner,
    after: string | undefined,
    standIn: Pick<LimitedStandIn, 'devices' | 'why' | 'inner'>,
  ): void {
    const { ctx, notices } = this.scope
    const { welcome } = ctx.bridge
    const player = playerHere(this.scope)
    const spot = effectSpot(id, after)
    if (!this.isFree(spot.key)) return
    const possible =
      player.effect &&
      (midi || livePlayerAnywhereReady(welcome)) &&
      (!bus || livePlayerBusesReady(welcome)) &&
      (!standIn.inner || livePlayerRacksReady(welcome))
    if (possible)
      this.chosen.set(spot.key, { ...spot, ...standIn, limited: true, bus: Boolean(bus) })
    else if (player.known) {
      notices.info(`player-fx-missing:${spot.key}`, standIn.devices[0]!, playerFxMissingMessage)
    }
  }

  private isFree(key: string): boolean {
    return !this.chosen.has(key) && !this.places.hasFailed(key) && !this.places.isUnwanted(key)
  }
}
