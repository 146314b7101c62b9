// Where Live lists the knobs of a device, as far as its Set file tells: the on switch first, then a rack's
// macros, or what a plug-in shows. Those of Live's own devices have another order than in the file.
import { attrNumber } from '../../live/index.ts'
import type { DeviceTarget } from './parse-als.ts'

const MACRO = /^MacroControls\.(\d+)$/
const PLUGIN_KNOB = /^ParameterList\/Plugin\w+Parameter#\d+\/ParameterValue$/

export class KnobPlaces {
  /** Of the plug-in's knob that is being read. A slot that shows none has the id -1. */
  private id = -1
  private visual = 0
  private readonly shown: { target: DeviceTarget; visual: number }[] = []

  read(name: string, attrs: string): void {
    if (name === 'ParameterId') this.id = attrNumber(attrs, 'Value') ?? -1
    if (name === 'VisualIndex') this.visual = attrNumber(attrs, 'Value') ?? 0
  }

  add(target: DeviceTarget): void {
    const { path } = target
    const macro = MACRO.exec(path)
    if (path === 'On') target.place = 0
    else if (macro) target.place = Number(macro[1]) + 1
    else if (PLUGIN_KNOB.test(path) && this.id !== -1)
      this.shown.push({ target, visual: this.visual })
  }

  end(): void {
    const shown = this.shown.sort((a, b) => a.visual - b.visual)
    for (const [i, { target }] of shown.entries()) target.place = i + 1
  }
}
