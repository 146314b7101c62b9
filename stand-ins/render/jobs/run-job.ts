// Renders a job's clips to their files, from the command line or in a warm instance.
import { readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { messageOf, pause } from '@vantoro/core'
import { Fatal, happens, misbehave } from '../faults.ts'
import { Files } from '../plugins/files.ts'
import { loadChain } from '../plugins/plugin.ts'
import type { Plugin } from '../plugins/plugin.ts'
import { peakOf } from '../plugins/sound.ts'
import type { System } from '../system.ts'
import { parseJob } from './job.ts'
import type { Clip, Job } from './job.ts'
import { renderClip } from './render-clip.ts'
import { wavBytes } from './wav.ts'

/** The clip's result line. */
export async function runClip(
  system: System,
  job: Job,
  clip: Clip,
  chain: readonly Plugin[],
  occasion: 'cold' | 'warm',
): Promise<string> {
  // The faults of the whole chain count together, so one faulty plug-in spoils the clip wherever
  // it stands.
  const faults = chain.flatMap((plugin) => plugin.faults)
  try {
    await pause(system.clock, system.settings.clipMs ?? 0)
    await misbehave(system, faults, occasion, job.watchdog)
    const samples = renderClip(job, clip, chain)
    const bytes = wavBytes({ rate: job.rate, samples })
    const half = happens(faults, 'halfFile', occasion)
    // For 1000 frames the file has 8044 bytes, of which the half fault writes 4022. The header
    // still announces 8000 bytes of sound, so `readWav` rejects such a file. The write has to come
    // before the throw.
    writeOutput(clip.out, half ? bytes.subarray(0, bytes.length / 2) : bytes, system.clock.now())
    if (half) throw new Fatal('crashed')
    return `ok ${clip.id} ${samples.length} ${peakOf(samples).toPrecision(6)}\n`
  } catch (error) {
    // A dying process gives no result line; any other error becomes this clip's `err` line, and
    // the clips after it still run.
    if (error instanceof Fatal) throw error
    return `err ${clip.id} ${messageOf(error)}\n`
  }
}

/**
 * The file's times come from the system's clock, so they agree with a simulated one.
 */
function writeOutput(path: string, bytes: Buffer, now: number): void {
  try {
    writeFileSync(path, bytes)
    utimesSync(path, new Date(now), new Date(now))
  } catch {
    throw new Error(`could not write ${path}`)
  }
}

export async function runJobFile(system: System, file: string, policy?: string): Promise<void> {
  const files = new Files(system.settings, policy)
  if (files.sandbox === 'on') await system.print('sandbox on\n')
  else if (files.sandbox && system.settings.sandbox !== 'silent') {
    // With the setting `silent` the job goes on without the "sandbox on" line, and no rule is
    // applied.
    throw new Error('the sandbox could not be set up')
  }
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch {
    throw new Error(`could not read the job ${file}`)
  }
  const job = parseJob(text)
  let chain: Plugin[] | undefined
  for (const clip of job.clips) {
    // Clips share one chain unless the job asks for a fresh one each time. Loading lies outside
    // the `try` of `runClip`, so a plug-in that doesn't load ends the whole job, and "done" is not
    // printed.
    if (!chain || job.fresh) chain = await loadChain(system, files, job.plugins, 'cold')
    await system.print(await runClip(system, job, clip, chain, 'cold'))
  }
  await system.print('done\n')
}
