// Random work on automation in a virtual Live, and the lanes that every Live must agree on afterwards.
import type { Point } from '@vantoro/core'
import type { SeededRandom } from '@vantoro/core/testing'
import { Refusal } from '../../stand-ins/live/index.ts'
import type { Live } from '../../stand-ins/live/index.ts'

/** A control that can be automated on a track or in a clip, and the values that it takes. */
interface Knob {
  id: string
  target: string
  value: (random: SeededRandom) => number
}

const between =
  (min: number, max: number): Knob['value'] =>
  (random) =>
    Math.fround(min + random() * (max - min))

function randomKnob(live: Live, random: SeededRandom): Knob {
  const { tree } = live.set
  if (random.chance(0.1)) return { id: 'master', target: 'mixer:Tempo', value: between(60, 180) }
  const track = random.pick(tree.order('tracks'))
  const clips = tree.children(track, 'clip')
  const id = clips.length > 0 && random.chance(0.3) ? random.pick(clips).id : track
  const knobs: Omit<Knob, 'id'>[] = [
    { target: 'mixer:volume', value: between(0, 1) },
    { target: 'mixer:pan', value: between(-1, 1) },
    { target: 'mixer:speaker', value: () => random.int(2) },
    ...tree.order('returns').map((to) => ({ target: `mixer:send:${to}`, value: between(0, 1) })),
  ]
  for (const device of tree.children(track, 'device')) {
    const params = (device.props.params ?? []) as { min: number; max: number; q?: boolean }[]
    const index = params.findIndex(({ q }) => !q)
    const { min = 0, max = 1 } = params[index] ?? {}
    if (index >= 0) knobs.push({ target: `${device.id}:${index}`, value: between(min, max) })
  }
  return { id, ...random.pick(knobs) }
}

/** Redraws a stretch of a lane or an envelope, new or old. */
function drawBend(live: Live, random: SeededRandom): Promise<void> {
  const { id, target, value } = randomKnob(live, random)
  const from = random.int(32)
  const bend = Array.from({ length: 1 + random.int(6) }, (_, i): Point => [
    from + i / 2,
    value(random),
  ])
  const present = automationOf(live).get(`${id} ${target}`)?.points ?? []
  const before = present.filter(([time]) => time! < from)
  const after = present.filter(([time]) => time! > bend.at(-1)![0]!)
  return live.do.draw({ id, target, points: [...before, ...bend, ...after] })
}

async function deleteLane(live: Live, random: SeededRandom): Promise<void> {
  const lanes = [...automationOf(live).values()]
  if (lanes.length === 0) return
  const { id, target } = random.pick(lanes)
  await live.do.draw({ id, target, points: null })
}

async function loopEnvelope(live: Live, random: SeededRandom): Promise<void> {
  const envelopes = [...automationOf(live).values()].filter(
    ({ id }) => live.set.get(id).type === 'clip',
  )
  if (envelopes.length === 0) return
  const { id, target } = random.pick(envelopes)
  const end = 1 + random.int(8)
  const loop = random.chance(0.25) ? null : [0, end, 0, 0, 1, end, 0, end]
  await live.do.loopEnvelope({ id, target, loop })
}

const ACTIONS = [drawBend, drawBend, drawBend, drawBend, deleteLane, loopEnvelope]

/** Draws, deletes or loops one lane or envelope, unless Live refuses. */
export async function randomAutomation(live: Live, random: SeededRandom): Promise<void> {
  try {
    await random.pick(ACTIONS)(live, random)
  } catch (error) {
    if (!(error instanceof Refusal)) throw error
  }
}

export interface LiveAutomation {
  id: string
  target: string
  /** Without Live's default first point. */
  points: Point[]
  loop: number[] | null
}

/** Every lane and envelope that automates something, by "<Live id of its track or clip> <target>". */
export function automationOf(live: Live): Map<string, LiveAutomation> {
  const { tree } = live.set
  const found = new Map<string, LiveAutomation>()
  const add = (id: string, target: string, all: Point[], loop: number[] | null): void => {
    const points = all.filter(([time]) => time! > -63_000_000)
    if (points.length > 0) found.set(`${id} ${target}`, { id, target, points, loop })
  }
  for (const { parent, target, points, loop } of tree.allLanes()) add(parent, target, points, loop)
  for (const { type, parent, props, inside } of tree.all()) {
    if (type !== 'envelope') continue
    add(parent!, props.target as string, props.points as Point[], inside?.envelopeLoop ?? null)
  }
  return found
}
