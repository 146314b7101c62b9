// A tempo that reaches Live late, as that was busy or its line away, leaves the song beats apart from the others'. The next
// launch brings them together, but no jump while somebody hears the music.
import { SONG_ID, clipSpan } from '@vantoro/core'
import type { DocNode, Playhead } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'

/** Songs less beats apart play together. */
const TOGETHER = 0.25
/** Whoever is farther away has put their playhead there. */
const ELSEWHERE = 16

export class LateTempo {
  private readonly ctx: Pick<SyncContext, 'client' | 'switches'>
  /** The beat at which a song is by now that was at this playhead. */
  private readonly beatNow: (playhead: Playhead) => number
  /** Undefined while the song rests; null until Live has reported. */
  private bpm: number | null | undefined = null
  private isApart = false

  constructor(ctx: LateTempo['ctx'], beatNow: LateTempo['beatNow']) {
    this.ctx = ctx
    this.beatNow = beatNow
  }

  /** Live has reported its playhead. */
  note(here: Playhead | undefined): void {
    // A song that has just started has no late tempo, and the others' playheads may still be those from before.
    if (here?.bpm !== this.bpm)
      this.isApart = this.bpm !== undefined && this.songApart(here) !== undefined
    this.bpm = here?.bpm
  }

  /** Where the others' song is, if this one is to go there now. */
  songToMeet(here: Playhead | undefined, isLaunch: boolean): Playhead | undefined {
    if (!this.isApart || (!isLaunch && this.isHeard(here))) return undefined
    this.isApart = false
    return this.songApart(here)
  }

  private songApart(here: Playhead | undefined): Playhead | undefined {
    const { client, switches } = this.ctx
    if (!here || here.loop || !switches.on('play')) return undefined
    return client.peers
      .flatMap(({ role, focus }) => (role === 'viewer' ? [] : (focus?.playhead ?? [])))
      .find((theirs) => {
        const beats = Math.abs(this.beatNow(theirs) - this.beatNow(here))
        return theirs.bpm === here.bpm && beats > TOGETHER && beats < ELSEWHERE
      })
  }

  /** Which Session clips play isn't known. */
  private isHeard(here: Playhead | undefined): boolean {
    const { doc } = this.ctx.client
    const beat = here ? this.beatNow(here) : 0
    const mayPlay = (clip: DocNode): boolean => {
      const [start, end] = clipSpan(clip)
      return clip.props.view === 'session' || (start <= beat && beat < end)
    }
    return doc.children(SONG_ID, 'track').some(({ id }) => doc.children(id, 'clip').some(mayPlay))
  }
}
