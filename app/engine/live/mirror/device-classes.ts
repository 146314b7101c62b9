// Which classes of devices are Live's own.

const EXTERNAL: ReadonlyMap<unknown, 'plug-in' | 'Max for Live device'> = new Map([
  ['PluginDevice', 'plug-in'],
  ['AuPluginDevice', 'plug-in'],
  ['MxDeviceInstrument', 'Max for Live device'],
  ['MxDeviceAudioEffect', 'Max for Live device'],
  ['MxDeviceMidiEffect', 'Max for Live device'],
])

/** What a device from outside Live is; nothing for Live's own. */
export const externalKind = (deviceClass: unknown): 'plug-in' | 'Max for Live device' | undefined =>
  EXTERNAL.get(deviceClass)

export const liveOwnDevice = (deviceClass: unknown): deviceClass is string =>
  typeof deviceClass === 'string' && deviceClass !== '' && !EXTERNAL.has(deviceClass)
