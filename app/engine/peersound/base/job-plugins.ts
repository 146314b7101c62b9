// A plug-in and its knobs as the render program's jobs name them.
import type {
  ChainPlugin,
  FoundPlugin,
  JobClipExact,
  JobPlugin,
  KnobCurve,
} from '../../render/index.ts'

export const jobPlugin = (
  { format }: ChainPlugin,
  { module, classId }: FoundPlugin,
  statePath: string,
): JobPlugin => ({ format, module, classId, statePath })

/** The knob curves of the plug-ins that a job applies, each with its plug-in's place in the job. */
export const jobParams = (
  params: readonly KnobCurve[],
  used: readonly ChainPlugin[],
): JobClipExact['params'] =>
  params.flatMap(({ deviceId, id, kind, points }) => {
    const plug = used.findIndex((plugin) => plugin.deviceId === deviceId)
    return plug < 0 ? [] : [{ plug, id, kind, points }]
  })
