// What the planner is told about this Live: what its script can do, and its edition and version beside
// the other peers'.
import type { SyncClient } from '@vantoro/core'
import {
  hasFeature,
  liveClipEnvelopesReady,
  liveGrooveIdsReady,
  liveLinksReady,
  liveMaxLoadReady,
  liveOrderReady,
  livePluginLoadReady,
  liveRetypeReady,
  liveTakeLanesReady,
  liveTracksReady,
} from '../../live/index.ts'
import type { Welcome } from '../../live/index.ts'
import { devicesOffOf, productLabel } from '../../setup/index.ts'
import type { Abilities, EditionDeps } from '../planner/index.ts'

type MaybeWelcome = Welcome | null | undefined

export const abilitiesOf = (welcome: MaybeWelcome): Required<Abilities> => ({
  structure: liveTracksReady(welcome),
  retype: liveRetypeReady(welcome),
  takeMoves: liveTakeLanesReady(welcome),
  sceneMoves: liveOrderReady(welcome, 'scene'),
  returnMoves: liveOrderReady(welcome, 'return'),
  links: liveLinksReady(welcome),
  pluginLoad: livePluginLoadReady(welcome),
  maxLoad: liveMaxLoadReady(welcome),
  clipEnvelopes: liveClipEnvelopesReady(welcome),
  clipTracks: hasFeature(welcome, 'clip-to-track'),
  groovePool: hasFeature(welcome, 'groove-pool'),
  clipGroove: welcome?.clipGroove === true,
  grooveIds: liveGrooveIdsReady(welcome),
  deviceSamples: hasFeature(welcome, 'device-samples'),
})

export function editionDeps(welcome: MaybeWelcome): EditionDeps {
  if (!welcome?.edition?.product) return {}
  const { edition, limitsBox } = welcome
  const devicesOff = devicesOffOf(edition)
  return {
    editionLabel: productLabel(edition),
    ...(devicesOff.size > 0 && { devicesOff }),
    ...(limitsBox?.close && limitsBox.can && { closesBox: true }),
  }
}

export function versionDeps(welcome: MaybeWelcome, { peers }: SyncClient): EditionDeps {
  const liveVersion = welcome?.live.version
  return {
    ...(liveVersion && { liveVersion }),
    otherLives: peers.flatMap(({ live }) => live?.version || []),
    alone: peers.length === 0,
  }
}
