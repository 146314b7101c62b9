/*
 * Gathers what the command says of a new device into one wish, reads the preset for it if one is
 * named, and hands the wish to `addDevice`. The list given to the reading of the preset comes back
 * as the command's warnings.
 */
import { isPlainObject } from '@vantoro/core'
import { addDevice, type NewDevice } from '../../../actions/devices.ts'
import { readDevice } from '../../../file/presets.ts'
import { instrumentsOf } from '../../../habits/chain.ts'
import type { Live } from '../../../live.ts'
import { Refusal } from '../../../set/objects.ts'
import { given, maybeNumber, maybeText, propsOf, text, type Command } from '../fields.ts'

export function createDevice({ set }: Live, command: Command): string[] {
  const parent = set.owner(text(command, 'parent'))
  const wish: NewDevice = {
    id: text(command, 'id'),
    parent,
    props: propsOf(command),
    ...given({ index: maybeNumber(command, 'index'), path: maybeText(command, 'path') }),
  }
  if (isPlainObject(command.plugin)) wish.plugin = { name: String(command.plugin.name) }
  if (isPlainObject(command.max)) wish.max = { name: String(command.max.name) }
  const warnings: string[] = []
  const preset = maybeText(command, 'preset')
  if (preset !== undefined) {
    const read = readDevice(set, preset, warnings)
    // If the reading gives nothing, the device is still added, without a preset.
    if (read) wish.preset = read
  }
  // The kind is taken from the preset that was read, so `keep` has no effect on a wish without
  // one.
  const loads = wish.preset?.props.kind === 'instrument'
  // This stands before `addDevice`, so that a refusal adds no device.
  if (command.keep === true && loads && instrumentsOf(set, parent.id).length > 0) {
    throw new Refusal('failed', 'The track keeps the instrument it has')
  }
  addDevice(set, wish)
  return warnings
}
