// What the render program found in a module file.
import { LineReader } from '../line-reader.ts'

export type ScannedPlugin =
  | { format: 'vst3'; classId: string; id: string; name: string }
  | { format: 'vst2'; classId?: never; id: string; name: string }

export interface ScanResult {
  ok: boolean
  plugins: ScannedPlugin[]
  /** The program answered, if only with an error. */
  ran: boolean
  error?: string
  /** The program couldn't be started, or the engine stopped: this says nothing about the module. */
  inconclusive?: true
}

/** Shell modules hold hundreds of plug-ins; more than this is a loop. */
const MOST_PLUGINS = 4096

export class ScanOutput {
  private readonly plugins: ScannedPlugin[] = []
  private error: string | undefined
  private readonly lines = new LineReader((line) => this.read(line))

  push(text: string): void {
    this.lines.push(text)
  }

  result(): ScanResult {
    this.lines.end()
    const { plugins, error } = this
    if (plugins.length > 0) return { ok: true, plugins, ran: true }
    const ran = error !== undefined
    return { ok: false, plugins, ran, error: error ?? 'the plug-in could not be looked at' }
  }

  private read(line: string): void {
    if (line.startsWith('err ')) this.error = line.slice('err '.length)
    const plugin = line.startsWith('vst') ? pluginOfLine(line.split('\t')) : undefined
    if (plugin && this.plugins.length < MOST_PLUGINS) this.plugins.push(plugin)
  }
}

function pluginOfLine([format, ...fields]: string[]): ScannedPlugin | undefined {
  if (format === 'vst2') {
    const [id, ...name] = fields
    if (id?.length === 4 && name.length > 0) return { format, id, name: name.join(' ') }
  } else if (format === 'vst3') {
    const [classId = '', id = '', ...name] = fields
    if (/^[0-9a-f]{32}$/.test(classId) && /^[0-9a-f]{8}$/.test(id) && name.length > 0) {
      return { format, classId, id, name: name.join(' ') }
    }
  }
  return undefined
}

export function parseScan(text: string): ScanResult {
  const output = new ScanOutput()
  output.push(text)
  return output.result()
}
