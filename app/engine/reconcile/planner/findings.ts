// What the walk over the dirty nodes finds to be done, before it is put in order.
import type { DocNode, NodeType } from '@vantoro/core'
import type { LiveNode, RetypeCommand } from '../../live/index.ts'
import type { ClipContents } from './clip-contents.ts'
import type { PlannedCommand } from './plan-result.ts'

/** An object of Live's that is to go. */
export interface Removal {
  docId: string
  ln: LiveNode
}

export interface Findings {
  /** The types of the dirty nodes. */
  touched: Set<NodeType>
  /** Of devices, clips, take lanes, locators and grooves. */
  smallDeletes: Removal[]
  /** Of tracks, return tracks and scenes. */
  structuralDeletes: Removal[]
  ungroups: Removal[]
  retypes: PlannedCommand<RetypeCommand>[]
  creates: DocNode[]
  /** Of the creates, the clips that replace Live's own because they play another file. */
  remade: Set<string>
  /** In the order of the walk. */
  updates: Set<PlannedCommand>
  /** Devices and take lanes that Live has elsewhere than the document. */
  misplaced: DocNode[]
  contents: ClipContents
}
