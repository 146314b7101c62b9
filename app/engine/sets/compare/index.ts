// Whether two Set files hold the same music, and where they differ.
export { compareModels } from './compare-models.ts'
export { formatReport } from './format-report.ts'
export { verifyModel } from './set-model.ts'
export type { ElementKind, ElementReport, SetCompareReport, SetElement, SetModel } from './types.ts'
export { DEVICES, childrenAt, kid, parseTree, valueAttr } from './xml-tree.ts'
export type { XmlNode } from './xml-tree.ts'
export { trackKeys } from './references.ts'
