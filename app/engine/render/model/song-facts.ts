// What every track's steps read of the rest of the song, gathered once for each state of the document.
import { SONG_ID } from '@vantoro/core'
import type { Doc, DocNode } from '@vantoro/core'
import { deviceOwners, songProps } from '../base/nodes.ts'
import { devicesMovedBy } from '../curves/inexact.ts'
import {
  SIGNATURE_TARGETS,
  TEMPO_TARGETS,
  masterLane,
  songLoopOf,
  songTimeOf,
  timingOf,
} from '../curves/song-time.ts'
import type { SongTime, SongTiming } from '../curves/types.ts'
import { tuningDigest } from '../steps/live-parts.ts'
import { SongPlan } from '../tempo/song-plan.ts'
import { NodeCache } from './node-cache.ts'

export interface SongFacts {
  doc: Doc
  checksum: string
  timing: SongTiming
  songTime: SongTime
  plan: SongPlan
  tracks: DocNode[]
  /** The devices whose knobs a Max device or an LFO moves. */
  moved: ReadonlySet<string>
  /** Changes with the tempo, the signature and their automation. */
  timeKey: string
  /** Changes with all of the song that a render depends on. */
  renderKey: string
  /** Changes with all of the song that a capture depends on. */
  captureKey: string
}

export const checksumsOf = (doc: Doc, nodes: readonly (DocNode | undefined)[]): string =>
  nodes.map((node) => node && doc.subtreeChecksum(node.id)).join()

export class SongReader {
  private last: SongFacts | undefined
  private readonly movedByTrack = new NodeCache<string[]>()

  factsOf(doc: Doc): SongFacts {
    const { last } = this
    const checksum = doc.checksum()
    if (last?.doc === doc && last.checksum === checksum) return this.withTracks(last)

    const timing = timingOf(doc)
    const lanes = [masterLane(doc, TEMPO_TARGETS), masterLane(doc, SIGNATURE_TARGETS)]
    const timeKey = JSON.stringify([timing, checksumsOf(doc, lanes)])
    const kept = last?.timeKey === timeKey ? last : undefined
    const songTime = kept ? { ...kept.songTime, loop: songLoopOf(doc) } : songTimeOf(doc)
    const moved = deviceOwners(doc).flatMap(({ id }) =>
      this.movedByTrack.get(doc, id, '', () => doc.children(id, 'device').flatMap(devicesMovedBy)),
    )
    const renderKey = `${timeKey}|${tuningDigest(doc)}`
    const grooves = [songProps(doc).groove, checksumsOf(doc, doc.children(SONG_ID, 'groove'))]
    return (this.last = {
      doc,
      checksum,
      timing,
      songTime,
      plan: kept?.plan ?? new SongPlan(songTime),
      tracks: doc.children(SONG_ID, 'track'),
      moved: new Set(moved),
      timeKey,
      renderKey,
      captureKey: renderKey + JSON.stringify(grooves),
    })
  }

  /** The kept plan, with the blocks that it knows already, when it is of this song time. */
  planOf(songTime: SongTime): SongPlan {
    const { last } = this
    const isKept = songTime.tempoMap && songTime.tempoMap === last?.songTime.tempoMap
    return isKept ? last.plan : new SongPlan(songTime)
  }

  /** An edit and its undo leave the checksum as it was, but may leave other node objects. */
  private withTracks(facts: SongFacts): SongFacts {
    const { doc, tracks } = facts
    if (!tracks.every((track) => doc.get(track.id) === track)) {
      facts.tracks = doc.children(SONG_ID, 'track')
    }
    return facts
  }
}
