// Reading Live's XML files without building a tree.
export { gunzipBounded, isGzip, readAls, readXmlHead, readSharedXml } from './gunzip.ts'
export { scanXml, scanXmlPart } from './scan-xml.ts'
export type { XmlHandler } from './scan-xml.ts'
export { attr, attrNumber, escapeXml, fmtNumber, unescapeXml } from './xml-text.ts'
