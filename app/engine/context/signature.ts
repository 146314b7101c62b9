// The failure memo holds a node's signature: it is planned again once that changes.
import { canonicalJson } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'

export const signature = ({ parent, order, props }: DocNode): string =>
  canonicalJson([parent, order, props])
