/*
 * Adds a groove, with the contents of a file if the command names one. A file that doesn't exist
 * refuses the command; one that can't be read only brings a warning.
 */
import { existsSync } from 'node:fs'
import { missing, asText } from '../../../set/objects.ts'
import { readGroove } from '../../../file/presets.ts'
import { addGroove } from '../../../actions/objects.ts'
import type { Live } from '../../../live.ts'
import { propsOf, text, type Command } from '../fields.ts'

export function createGroove({ set }: Live, command: Command): string[] {
  const { file, ...props } = propsOf(command)
  if (typeof file === 'string' && !existsSync(file)) throw missing('groove file')
  const read = typeof file === 'string' ? readGroove(file) : undefined
  // The command's own properties come last, so they win over the file's.
  const groove = addGroove(set, { id: text(command, 'id'), props: { ...read?.props, ...props } })
  if (read?.inside) set.tree.fill(groove, read.inside)
  // `undefined` means that no file was named, `null` that the reading failed.
  return read !== null ? [] : [`groove pool: ${asText(file)} can’t be read`]
}
