// Whether a Live may take part in a session: by its version, the session's major version and its kind.
import type { SessionKind } from '@vantoro/core'
import type { Welcome } from '../../live/index.ts'
import {
  EditionRefusedError,
  LiveVersionRefusedError,
  kindRefusal,
  liveSupportRefusal,
  majorRefusal,
  sessionKindOf,
  sessionMajorOf,
} from '../../setup/index.ts'

export class LiveFit {
  /** Null until the relay has said. */
  kind: SessionKind | null = null
  major: number | null = null

  learn(room: { kind?: unknown; liveMajor?: unknown } | undefined): void {
    if (!room) return
    this.kind = sessionKindOf(room.kind)
    this.major = sessionMajorOf(room.liveMajor)
  }

  /** Null when the Live fits, as far as is known. */
  refusal(welcome: Welcome | null): Error | null {
    const version = welcome?.live.version
    const ofVersion =
      liveSupportRefusal(version) ?? (this.major && majorRefusal(this.major, version))
    if (ofVersion) return new LiveVersionRefusedError(ofVersion)
    const ofEdition = this.kind && kindRefusal(this.kind, welcome?.edition)
    return ofEdition ? new EditionRefusedError(ofEdition) : null
  }
}
