// Everything that the model says of a song. As a program, it prints the signatures of the snapshots on
// its standard input.
import { text } from 'node:stream/consumers'
import { Doc } from '@vantoro/core'
import type { DocSnapshot } from '@vantoro/core'
import { deviceOwners } from '../base/nodes.ts'
import { passageSig } from '../steps/capture-steps.ts'
import { RenderModel } from './render-model.ts'

export function signaturesOf(model: RenderModel, doc: Doc): string[] {
  return deviceOwners(doc).flatMap(({ id }) => [
    ...model.rendersOf(doc, id).clips.flatMap(({ steps }) => steps.map(({ sig }) => sig)),
    ...model
      .liveRendersOf(doc, id)
      .clips.flatMap((clip) =>
        clip.steps.flatMap((step) => [0, 3].map((k) => passageSig(clip, step, k))),
      ),
  ])
}

/** The anchors are left out: they are computed when read. */
export function everythingOf(model: RenderModel, doc: Doc): string {
  const tracks = deviceOwners(doc).map(({ id }) => {
    const { clips, ...renders } = model.rendersOf(doc, id)
    const plain = clips.map(({ exact, ...clip }) => {
      const keys = Object.keys(exact).filter((key) => key !== 'anchors')
      return [clip, keys.map((key) => Reflect.get(exact, key) as unknown)]
    })
    return [renders, plain, model.liveRendersOf(doc, id)]
  })
  const song = [model.songTimeOf(doc), [...model.sessionCaptures(doc)], signaturesOf(model, doc)]
  return JSON.stringify([tracks, song])
}

if (import.meta.main) {
  const snapshots = JSON.parse(await text(process.stdin)) as DocSnapshot[]
  const docs = snapshots.map((snapshot) => Doc.fromSnapshot(snapshot))
  console.log(JSON.stringify(docs.map((doc) => signaturesOf(new RenderModel('win32'), doc))))
}
