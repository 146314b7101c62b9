// Live's refusals to write something to a file. `code` is Live's error code, `reason` a text.

class LiveRefusal extends Error {
  readonly code: string

  constructor(code: string, reason: string) {
    super(reason)
    this.code = code
    this.name = new.target.name
  }

  get reason(): string {
    return this.message
  }
}

export class DevicePresetError extends LiveRefusal {}
export class PluginStateError extends LiveRefusal {}
export class GrooveFileError extends LiveRefusal {}
export class LivePluginsError extends LiveRefusal {}
export class SaveAsError extends LiveRefusal {
  /** The generation of the script's native helper, when it reported. */
  readonly gen?: number

  constructor(code: string, reason: string, gen?: number) {
    super(code, reason)
    if (gen !== undefined) this.gen = gen
  }
}

export type LiveRefusalClass = new (code: string, reason: string) => LiveRefusal
