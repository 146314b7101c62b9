// Whether a render outside Live can follow all that is drawn for a run of effects, also inside racks.
import { isFileRef, isPlainObject } from '@vantoro/core'
import type { Doc, DocNode } from '@vantoro/core'
import { heldPreset } from '../../context/index.ts'
import { innerHere, innerOf, routeSelects } from '../../render/index.ts'
import type {
  ChainPlugin,
  EffectExact,
  InnerTargets,
  JobClipExact,
  LiveClipRenders,
  OkLiveChain,
} from '../../render/index.ts'
import { presetXml, readPreset } from '../../sets/index.ts'
import { jobParams } from '../base/job-plugins.ts'
import { innerTargets } from '../rack-knobs/inner-targets.ts'
import type { InnerPlace } from '../rack-knobs/inner-targets.ts'
import { rackKnobs } from '../rack-knobs/rack-knobs.ts'
import type { RackKnobMap } from '../rack-knobs/rack-knobs.ts'
import { RACK_LOOK_MS } from './scope.ts'
import type { EffectScope } from './scope.ts'

/** More than a song has plug-ins: each pass asks for those of all racks with one that somebody lacks. */
const MOST_PRESETS = 256

/** The first plug-in on the track itself for which something is drawn that became no knob curve. */
export const lostPlugin = (
  doc: Doc,
  { units }: OkLiveChain,
  { parts }: LiveClipRenders,
  used: readonly ChainPlugin[],
  { params }: EffectExact,
): ChainPlugin | undefined =>
  used.find(
    ({ deviceId }) =>
      doc.has(deviceId) &&
      parts.drives[units.findIndex((unit) => unit.deviceId === deviceId)] &&
      !params.some((curve) => curve.deviceId === deviceId),
  )

export function parameterNames({ props: { params } }: DocNode): string[] | undefined {
  if (!Array.isArray(params)) return undefined
  return params.map((entry) => (isPlainObject(entry) && typeof entry.n === 'string' ? entry.n : ''))
}

export class ExactEffects {
  private readonly scope: EffectScope
  /** By the preset's SHA-256. */
  private readonly knobFiles = new Map<string, RackKnobMap>()

  constructor(scope: EffectScope) {
    this.scope = scope
  }

  /** Undefined when the sound is left to Live. Its `exact` is absent when a plain render does. */
  async exactFor(
    chain: OkLiveChain,
    one: LiveClipRenders,
    used: readonly ChainPlugin[],
    sig: string,
  ): Promise<{ exact: JobClipExact | undefined } | undefined> {
    const { scope } = this
    const { ctx, model, where } = scope
    const inner = await this.innerTargetsOf(used, false)
    const { doc } = ctx.client
    const song = model.songTimeOf(doc)
    const exact = model.effectExactOf(
      doc,
      chain.trackId,
      used,
      one.clip,
      one.playback,
      song,
      undefined,
      inner,
    )
    const lost = lostPlugin(doc, chain, one, used, exact)
    const why =
      exact.inexact[0]?.why ??
      (lost && `what is drawn for ${lost.name} over the clip names no knob of it`)
    if (why) {
      const place = `${where(one.clip.id)} through ${where(used.at(-1)!.deviceId)}`
      scope.leaveToLive(
        sig,
        `${place}: not made out of Live (${why}): its sound is its owner's Live's to capture`,
      )
      return undefined
    }
    if (exact.params.length === 0 && !song.tempoMap) return { exact: undefined }
    const params = jobParams(exact.params, used)
    return { exact: { grid: exact.startBeat, params, ctls: [], notes: [], steady: exact.steady } }
  }

  async innerTargetsOf(
    plugins: readonly ChainPlugin[],
    notes: boolean,
  ): Promise<InnerTargets | undefined> {
    const { ctx, deps, loop, model } = this.scope
    const places: InnerPlace[] = []
    for (const { deviceId, name } of plugins) {
      const inner = innerOf(ctx.client.doc, deviceId)
      if (!inner || inner.arrives) continue
      const {
        rack,
        sound: { path, sig },
      } = inner
      const map = await this.knobsOf(rack)
      const here = innerHere(ctx, deviceId)?.plugin
      const isLoaded = heldPreset(deps.presets.records, rack).behind !== 'wholly'
      if (!isLoaded) loop.schedule(RACK_LOOK_MS)
      places.push({
        deviceId,
        name,
        rackId: rack.id,
        path,
        sig,
        knobs: map?.get(path)?.knobs,
        power: map?.get(path)?.power,
        racks: map && new Map([...map].map(([at, { macros = [] }]) => [at, macros])),
        steps: isLoaded ? here?.steps : undefined,
        notes,
        selects: notes && routeSelects(here?.route),
        rackNames: parameterNames(rack),
      })
    }
    return places.length > 0 ? innerTargets(places, model.powerCurves()) : undefined
  }

  private async knobsOf({ props: { preset } }: DocNode): Promise<RackKnobMap | undefined> {
    if (!isFileRef(preset)) return undefined
    const known = this.knobFiles.get(preset.sha256)
    const path = known ? undefined : this.scope.fetches.pathOf(preset)
    if (path === undefined) return known
    try {
      const map = rackKnobs(presetXml(readPreset(path)))
      if (this.knobFiles.size > MOST_PRESETS) this.knobFiles.clear()
      this.knobFiles.set(preset.sha256, map)
      return map
    } catch {
      return undefined
    }
  }
}
