// Which files Live's clips and devices share with the session.
import { isFileRef } from '@vantoro/core'
import type { Doc } from '@vantoro/core'
import type { LiveNode } from '../../live/index.ts'

/** The path that a clip or device shares; null also when none of the changed props touches it. */
export function fileToShare({ type, props }: LiveNode, changed?: object): string | null {
  if (type !== 'clip' && type !== 'device') return null
  if (changed && !('_path' in changed) && !('_recording' in changed)) return null
  const { _path: path, _recording: recording } = props
  return typeof path === 'string' && path !== '' && recording !== true ? path : null
}

/** What Live plays and the document doesn't name yet. */
export function missingFiles(
  liveNodes: Iterable<LiveNode>,
  doc: Pick<Doc, 'get'>,
  docIdOf: (node: LiveNode) => string | null | undefined,
): [docId: string, path: string][] {
  const missing: [string, string][] = []
  for (const live of liveNodes) {
    const path = fileToShare(live)
    const node = path && doc.get(docIdOf(live) ?? '')
    if (!node || (node.type !== 'clip' && node.type !== 'device')) continue
    if (!isFileRef(node.props.file)) missing.push([node.id, path])
  }
  return missing
}
