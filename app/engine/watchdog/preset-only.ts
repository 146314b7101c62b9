// What only its preset carries of a device. The rest has keys of its own, which may have moved on since the
// preset was shared.
import { devicesIn, lineOf, normalizeInSlices } from './normalize/index.ts'
import { KEYED } from './tables/status.ts'

/** Of Max devices and Loopers inside. A plug-in's sound lies in other elements. */
const DATA = /<(?:Blob|Data)>[^<]*/g

/** Equal for two presets that differ only in what keys carry. Null when the text holds no device. */
export async function presetOnly(xml: string): Promise<string | null> {
  const norm = await normalizeInSlices('device', xml)
  if (!norm) return null
  const settings = norm.members.filter(({ status }) => !KEYED.has(status)).map(lineOf)
  // A Max device outside of racks has a key for its data.
  const data = norm.cls.startsWith('MxDevice') ? null : xml.match(DATA)
  return [devicesIn(norm.members), ...settings, ...(data ?? [])].join('\n')
}
