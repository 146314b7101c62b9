// Reading Live's XML files without building a tree.
export {
  gunzipBounded,
  gunzipText,
  isGzip,
  MAX_UNZIPPED,
  readAls,
  unzipAls,
  UnzipsTooLarge,
} from './gunzip.ts'
export { scanXml, scanXmlPart, skipTo } from './scan-xml.ts'
export type { XmlHandler } from './scan-xml.ts'
export { attr, attrNumber, escapeXml, fmtNumber, unescapeXml } from './xml-text.ts'
