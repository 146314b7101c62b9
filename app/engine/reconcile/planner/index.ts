// The planner: from the differences between the document and Live's mirror to commands, in an order that
// Live can carry out without loss. It sends nothing and keeps no state.
//
// Throughout, `p` is the plan in the making (`Planning`), `dn` a node of the document, and `ln` the object
// that Live has for it.
export type { Abilities, ContentDeps, EditionDeps, PlanDeps } from './plan-deps.ts'
export { planned } from './plan-result.ts'
export { innerKnobClass } from './key-rules.ts'
export type { PlanNotice, PlanResult, PlannedCommand } from './plan-result.ts'
export { siblingsOf } from './child-order.ts'
export { linkSignature } from './links.ts'
export { plan } from './plan.ts'
export { tracksInside, treeOrder } from './track-tree.ts'
