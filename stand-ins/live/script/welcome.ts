// What the Remote Script says of itself and of Live when an app connects.
import type { Live } from '../live.ts'
import type { Message } from './client.ts'
import { DEVICE_FLAGS, FEATURES, SETTING_FLAGS } from './features.ts'

const all = (names: readonly string[], on: boolean): Record<string, boolean> =>
  Object.fromEntries(names.map((name) => [name, on]))

export const playerFlags = ({ pluginList }: Live): Record<string, boolean> =>
  all(['installed', 'fx', 'tap'], pluginList.hasPlayer)

export function editionRecord({ rig, options, demoSet }: Live): Message {
  const { product, limits, linkedTracks } = rig.edition
  const full = product === 'standard' || product === 'suite'
  return {
    source: 'helper',
    product,
    limits,
    has: {
      complexWarp: full,
      video: full,
      rex: true,
      takeLanes: true,
      linkedTracks,
      maxForLive: rig.max && product === 'suite',
    },
    devicesOff: options.devicesOff ?? [],
    devicesComplete: true,
    demoSet,
  }
}

export function welcome(live: Live): Message {
  const { services, rig, options, addOns } = live
  const settings = services.fades === 'ready'
  const automation = services.automation === 'ready'
  return {
    t: 'welcome',
    proto: 1,
    script: '1.0.0',
    features: FEATURES.filter(live.offers),
    caps: {},
    pid: live.pid,
    instance: live.script.instance,
    live: { version: rig.version, program: live.program, edition: live.editionName },
    set: live.set.record,
    edition: editionRecord(live),
    native: {
      state: options.nativeHelper ?? (Object.values(services).includes('ready') ? 'ready' : 'off'),
      gen: options.nativeGen,
      platform: 'windows',
    },
    devices: {
      state: services.devices,
      ...all(DEVICE_FLAGS, true),
      texts: services.texts === 'ready',
      ...all(['capture', 'captureVst2'], services.capture === 'ready'),
    },
    automation: {
      state: services.automation,
      write: automation,
      clips: automation,
      loops: automation,
      remove: automation,
    },
    undoKeys: { state: services.undo },
    modal: live.dialog.state,
    input: live.inputTracker.input,
    limitsBox: { close: true, can: true, asked: false },
    holds: [...addOns.holds],
    shadows: [...addOns.shadows.keys()],
    player: {
      ...playerFlags(live),
      folder: live.playerFolder,
      players: addOns.players.map(({ id, kind, after, link }) => ({ id, kind, after, link })),
    },
    ...(!live.options.lacks?.includes('script-files') && {
      files: live.script.files,
    }),
    ...all(SETTING_FLAGS, settings),
  }
}
