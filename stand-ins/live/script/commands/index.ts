// The commands that change a Set. A new one is a file and a line here.
import type { Live } from '../../live.ts'
import { blobset } from './blobset.ts'
import { clipcopy } from './clipcopy.ts'
import { create } from './create/index.ts'
import { deleteObject } from './delete.ts'
import { envelope } from './envelope.ts'
import type { Command, Result } from './fields.ts'
import { hold } from './hold.ts'
import { launch } from './launch.ts'
import { link } from './link.ts'
import { loopset } from './loopset.ts'
import { move } from './move.ts'
import { notes } from './notes.ts'
import { player } from './player.ts'
import { pstate } from './pstate.ts'
import { reorder } from './reorder.ts'
import { retype } from './retype.ts'
import { set } from './set.ts'
import { shadow, unshadow } from './shadow.ts'
import { ungroup } from './ungroup.ts'

export type { Command, Result } from './fields.ts'

/** Returns what the result holds beside `ok`, or throws a `Refusal`. */
export const COMMANDS: Record<string, (live: Live, command: Command) => Result> = {
  blobset,
  clipcopy,
  create,
  delete: deleteObject,
  envelope,
  hold,
  launch,
  link,
  loopset,
  move,
  notes,
  player,
  pstate,
  reorder,
  retype,
  set,
  shadow,
  ungroup,
  unshadow,
}
