// What somebody is about to do to the Set. Live's habits may refuse it before anything changed.
import type { LiveObject, ObjectType, Props } from './objects.ts'

export type Act =
  | { do: 'create'; type: ObjectType; parent: LiveObject | null; props: Props }
  | { do: 'set'; object: LiveObject; props: Props }
  | { do: 'delete'; object: LiveObject }
  | { do: 'move'; object: LiveObject; to: LiveObject }
  | { do: 'notes'; clip: LiveObject }
  | { do: 'envelope'; clip: LiveObject }
  | { do: 'load'; object: LiveObject }
  | { do: 'layout'; object: LiveObject }
  | { do: 'retype'; object: LiveObject }
