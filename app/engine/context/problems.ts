// What a worker reports when something didn't go as it should, and which reports the person sees.

export interface Problem {
  /** A document id; empty or absent when the problem is about no node. */
  nodeId?: string
  /** Lower case with underscores, defined where the problem is raised. */
  code: string
  /** A whole sentence for the person. */
  message: string
}

/** Told once for each clip, or track, however much was changed in it. */
export const editLost = (id: string, what = 'clip'): Problem => ({
  nodeId: id,
  code: 'change_undone',
  message: `Somebody replaced or deleted a ${what} as you changed it — your change went with it`,
})

/** Logged and emitted, but shown neither in Live nor in the window. */
export const UNSHOWN_PROBLEMS: ReadonlySet<string> = new Set([
  'plugin_state_taken',
  'automation_unplaced',
  'plugin_render_done',
  'pack_samples',
  'no_such_object',
  'parent_gone',
])

/** Never shown, but still sent with the opt-in problem reports. */
export const REPORTED_UNSHOWN: ReadonlySet<string> = new Set(['no_such_object', 'parent_gone'])

/** Passed on every time, never dropped as repeats. */
export const EACH_TIME_PROBLEMS: ReadonlySet<string> = new Set(['folder_change_lost'])
