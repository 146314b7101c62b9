// A node that Live refused is remembered with this signature, and planned again once that changes.
import { canonicalJson } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'

export const signature = ({ parent, order, props }: DocNode): string =>
  canonicalJson([parent, order, props])
