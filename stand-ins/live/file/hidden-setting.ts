// A setting that stands in the files of a device or clip, and that nothing reports.
import type { Inside } from '../set/objects.ts'
import type { XmlElement } from './xml.ts'

const TAG = 'HiddenSetting'

export function writeHidden(element: XmlElement, inside: Inside | undefined): void {
  if (inside?.hidden !== undefined) element.put({ [TAG]: inside.hidden })
}

export const readHidden = (element: XmlElement): Pick<Inside, 'hidden'> | undefined =>
  element.at(TAG) && { hidden: element.numberAt(TAG) }
