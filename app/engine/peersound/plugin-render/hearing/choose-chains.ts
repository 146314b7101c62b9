// How each render chain with lacking plug-ins is heard here: through Players in their places, or as a
// whole on a shadow track.
import { hasFeature, livePlayerFxReady, livePlayerReady } from '../../../live/index.ts'
import { lackingRuns } from '../../../render/index.ts'
import type { ChainPlugin } from '../../../render/index.ts'
import { playerFxMissingMessage } from '../../messages/index.ts'
import type { Roles } from '../roles.ts'
import { deviceIds } from '../scope.ts'
import type { OkChain, RenderScope } from '../scope.ts'
import { effectSpot, instrumentSpot } from './stand-ins.ts'
import type { PlayerSpot, StandIn } from './stand-ins.ts'

/** What one pass decided. */
export interface Choice {
  /** The devices whose rendered sound is needed here. */
  need: Set<string>
  standIns: Map<string, StandIn>
  /** The chains to play on shadow tracks, and the tracks whose shadow track stays. */
  shadows: OkChain[]
  keepsShadow: Set<string>
  /** The plug-ins that don't play here, of the tracks that Live has. */
  lacking: ChainPlugin[]
}

export interface Places {
  /** The person declined its stand-in, or has just deleted its Player. */
  isUnwanted(key: string): boolean
  hasFailed(key: string): boolean
  /** This Live has the rack without what is inside. `key`: of the Player behind it. */
  cameEmpty(rackId: string, key: string): boolean
}

interface Parts extends Places {
  roles: Roles
  /** Has the Player added to Live's list; true while that is under way. */
  addingPlayer(): boolean
}

type Run = PlayerSpot & { from: number; to: number }

export const emptyChoice = (): Choice => ({
  need: new Set(),
  standIns: new Map(),
  shadows: [],
  keepsShadow: new Set(),
  lacking: [],
})

/** What Live has of the Player, as far as the person wants it used. */
export function playerHere({ ctx, switches }: RenderScope) {
  const welcome = switches.player ? ctx.bridge.welcome : undefined
  return {
    known: hasFeature(welcome, 'plugin-player'),
    instrument: livePlayerReady(welcome),
    effect: livePlayerFxReady(welcome),
  }
}

function runsOf({ here }: RenderScope, { trackId, plugins }: OkChain): Run[] {
  const devices = deviceIds(plugins)
  return lackingRuns(devices.map((id) => !here.plays(id))).map(({ from, to }) => {
    // A silent plug-in is still in Live, and would swallow what a Player before it plays.
    const after =
      devices.slice(from, to + 1).findLast((id) => here.isSilent(id)) ?? devices[from - 1]
    return { from, to, ...(after ? effectSpot(trackId, after) : instrumentSpot(trackId)) }
  })
}

export function chooseChains(scope: RenderScope, parts: Parts, chains: readonly OkChain[]): Choice {
  const { here, notices } = scope
  const choice = emptyChoice()
  const player = playerHere(scope)
  let adding: boolean | undefined

  const onShadow = (chain: OkChain, forEffects: boolean): void => {
    const { trackId, plugins } = chain
    if (parts.isUnwanted(trackId)) return
    if (forEffects && player.instrument) {
      notices.info(`player-fx-missing:${trackId}`, plugins[0]!.deviceId, (where) =>
        playerFxMissingMessage(where, true),
      )
    }
    choice.keepsShadow.add(trackId)
    if (!here.live(trackId)) return
    choice.need.add(plugins.at(-1)!.deviceId)
    choice.shadows.push(chain)
  }

  const onPlayer = (chain: OkChain, run: Run): void => {
    const { key, kind, from, to } = run
    const devices = deviceIds(chain.plugins.slice(from, to + 1))
    if (parts.isUnwanted(key) || parts.hasFailed(key)) return
    if (kind === 'effect' && !player.effect) {
      if (player.known)
        notices.info(`player-fx-missing:${key}`, devices[0]!, playerFxMissingMessage)
      return
    }
    const plan = parts.roles.planOf(chain)
    const step = plan.findLastIndex((makers, m) => m >= from && m <= to && makers.length > 0)
    choice.need.add(chain.plugins[step < 0 ? to : step]!.deviceId)
    choice.standIns.set(key, { ...run, limited: false, devices, chain, plan, step })
  }

  for (const chain of chains) {
    const runs = runsOf(scope, chain)
    const [first] = runs
    if (!first) continue
    const inLive = here.live(chain.trackId) !== undefined
    if (inLive)
      choice.lacking.push(...runs.flatMap(({ from, to }) => chain.plugins.slice(from, to + 1)))
    if (inLive && player.known && !player.effect && (adding ??= parts.addingPlayer())) {
      choice.keepsShadow.add(chain.trackId)
      continue
    }
    const isBlocked = ({ key, kind }: Run): boolean => !player[kind] || parts.hasFailed(key)
    const effectsBlocked = runs.some((run) => run.kind === 'effect' && isBlocked(run))
    if (first.from === 0 && (isBlocked(first) || effectsBlocked)) onShadow(chain, effectsBlocked)
    else if (inLive) for (const run of runs) onPlayer(chain, run)
  }
  return choice
}
