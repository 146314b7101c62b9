// A Max patch writes the data that it was given back as another text. With the setting "own", one that
// has just been made first puts values of its own over it. Neither lets its data be emptied.
import { isPlainObject, parseJson } from '@vantoro/core'
import { giveData } from '../actions/contents.ts'
import type { LiveObject } from '../set/objects.ts'
import type { Habit } from './habit.ts'

const WRITES_BACK_MS = 200
const OWN_VALUES = { own: [0, 0.25, 0.5, 0.75, 1] }

const givenBefore = new WeakSet<LiveObject>()

export const patchData: Habit = {
  start: false,
  accepts: (setting) => setting === true || setting === 'own',
  settle: (set, changes, setting) => {
    if (set.by !== 'script') return
    for (const change of changes) {
      if (change.what !== 'added' && (change.what !== 'set' || change.key !== '_blobsig')) continue
      const { object } = change
      const given = object.inside?.blob
      const values = given && parseJson(Buffer.from(given).toString())
      if (!isPlainObject(values)) continue
      const own = setting === 'own' && !givenBefore.has(object) && OWN_VALUES
      givenBefore.add(object)
      set.later(WRITES_BACK_MS, () => {
        if (!set.tree.has(object.id) || object.inside?.blob !== given) return
        giveData(set, object, Buffer.from(`${JSON.stringify({ ...values, ...own }, null, 1)}\0`))
      })
    }
  },
}
