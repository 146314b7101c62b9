// Records for whoever has to find out how a plug-in is heard on this computer, and why it isn't.
import { nodePath } from '@vantoro/core'
import type { Doc } from '@vantoro/core'
import { liveShadowReady } from '../../live/index.ts'
import type { Hearing } from './hearing/hearing.ts'
import { spotOf } from './hearing/stand-ins.ts'
import type { ModuleFinder } from './module-finder.ts'
import type { Roles } from './roles.ts'
import type { OkChain, RenderScope } from './scope.ts'

interface Parts {
  roles: Roles
  modules: ModuleFinder
  hearing: Hearing
}

export function explain(
  { ctx, here, model, switches }: RenderScope,
  { roles, modules, hearing }: Parts,
  chain: OkChain,
) {
  const { trackId, plugins } = chain
  const { client, bridge, status } = ctx
  const { players, refusals, shadows } = hearing
  const { clips } = model.rendersOf(client.doc, trackId)
  const plan = roles.planOf(chain)
  const lacking = plugins.filter(({ deviceId }) => !here.plays(deviceId))
  const steps = plugins.map(({ name }, m) => ({
    plugin: name,
    rendered: clips.filter((clip) => clip.steps[m]?.current).length,
    makers: plan[m]!.map(({ id, from }) => (from < 0 ? id : `${id} from step ${from}`)),
  }))
  return {
    track: nodePath(client.doc, trackId),
    trackId,
    plugins: plugins.map(({ name, format, pluginId }) => `${name} (${format} ${pluginId})`),
    ready: status.ready,
    hearing: switches.hear,
    supported: bridge.connected && liveShadowReady(bridge.welcome),
    lacks: lacking[0] === plugins[0],
    lacking: lacking.map(({ name }) => name),
    trackHere: here.live(trackId) !== undefined,
    declined: refusals.isDeclined(trackId),
    shadowed: shadows.tracks().includes(trackId),
    player: players.placed(trackId) ?? null,
    effects: players
      .placedKeys()
      .map((key) => spotOf(key))
      .filter((spot) => spot.trackId === trackId && spot.kind === 'effect')
      .map(({ key, after = null }) => ({ after, link: players.placed(key) })),
    found: plugins.map((plugin) => modules.known(plugin)?.module ?? null),
    clips: clips.length,
    rendered: steps.at(-1)!.rendered,
    steps,
  }
}

export const explainLimited = (doc: Doc, { standIns, players }: Hearing) =>
  standIns
    .filter((standIn) => standIn.limited)
    .map(({ key, trackId, kind, after = null, devices, why }) => ({
      track: nodePath(doc, trackId),
      trackId,
      kind,
      after,
      first: kind === 'effect' && after === null,
      devices,
      why,
      link: players.linkOf(key) ?? null,
      placed: players.placed(key) !== undefined,
    }))

export type ChainExplanation = ReturnType<typeof explain>
export type LimitedExplanation = ReturnType<typeof explainLimited>[number]
