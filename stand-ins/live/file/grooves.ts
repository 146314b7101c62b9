// A groove, in a Set's pool or in a file of its own: its amounts, and the clip that gives its timing.
import { startProps } from '../set/keys.ts'
import type { LiveObject } from '../set/objects.ts'
import { readFields, writeFields } from './fields.ts'
import { GROOVE } from './members.ts'
import { XmlElement } from './xml.ts'

export type ReadGroove = Pick<LiveObject, 'props' | 'inside'>

export function grooveElement({ props, inside }: LiveObject): XmlElement {
  const groove = new XmlElement('Groove').put({ LomId: 0, Name: '' })
  if (inside?.saved) groove.kids.push(inside.saved.clone())
  else groove.make('Clip/Value')
  writeFields(groove, GROOVE, props)
  groove.put({ Selection: false }).make('SourceContext')
  return groove
}

export function readGrooveElement(element: XmlElement): ReadGroove {
  const saved = element.at('Clip')
  return {
    props: { ...startProps('groove'), ...readFields(element, GROOVE, 'groove') },
    ...(saved && { inside: { saved } }),
  }
}
