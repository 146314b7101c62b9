// What the app can have written to files, or read from them. A new routine is a file and a line here.
import type { Live } from '../../live.ts'
import type { Message } from '../client.ts'
import { alsinfo, alssave, saveas } from './set-file.ts'
import { cexport, exportDevice, grooveget } from './exports.ts'
import { blobget, loopget, pstate } from './insides.ts'
import { plugins } from './plugins.ts'
import { resync } from './resync.ts'

export const DEVICE_OPS: Record<string, (live: Live, request: Message) => Message> = {
  alsinfo,
  alssave,
  blobget,
  cexport,
  export: exportDevice,
  grooveget,
  loopget,
  plugins,
  pstate,
  resync,
  saveas,
}
