// Reads Live's arrangement automation for a return's merge: in real time when the script's helper can,
// else from the Set's file, which the person may have to save first.
import { messageOf, pause } from '@vantoro/core'
import type { Doc } from '@vantoro/core'
import { liveAutomationReady } from '../../live/index.ts'
import type { AutomationIo, LaneRecord } from '../../reconcile/index.ts'
import type { Abort, WaitHandle } from '../../return/index.ts'
import { AlsFileIO } from '../../sets/index.ts'
import type { LanesWait, ReturnLanes } from '../resume/index.ts'
import { pointLanes } from '../store/index.ts'
import type { ResumePoint } from '../store/index.ts'
import { mayStartLater } from './session-automation.ts'
import type { AutomationDeps, SessionAutomation } from './session-automation.ts'

const RETRY_STEP_MS = 250
const NO_FILE_LOOK_MS = 500
const SAVE_LOOK_MS = 200

type Deps = Pick<AutomationDeps, 'computer' | 'log' | 'bridge'>

/** A file connection reads nothing while Live isn't paired, unless it is told that a return asks. */
async function forReturn<T>(io: AutomationIo | null, read: () => Promise<T>): Promise<T> {
  if (!(io instanceof AlsFileIO)) return read()
  io.forReturn = true
  return read().finally(() => (io.forReturn = false))
}

export class SessionReturnLanes implements ReturnLanes {
  private readonly automation: SessionAutomation
  private readonly deps: Deps
  /** The point's nodes: the session may have deleted one whose lanes the person drew on. */
  private known = new Set<string>()

  constructor(automation: SessionAutomation, deps: Deps) {
    this.automation = automation
    this.deps = deps
  }

  async read(point: ResumePoint, abort: Abort, how: LanesWait): Promise<boolean | 'save'> {
    this.automation.stop()
    this.automation.lanes.setAgreed(pointLanes(point))
    this.known = new Set(point.doc.nodes.map(({ id }) => id))
    const outcome = await this.readRealTime(abort, how)
    if (outcome !== 'file') return outcome
    const io = this.fileIO()
    return how.fileIsLive && io && (await this.readFile(io)) ? true : 'save'
  }

  async readSaved(abort: Abort): Promise<boolean> {
    const { log, computer } = this.deps
    while (!abort()) {
      const before = this.fileIO()
      if (!before) await pause(computer.clock, NO_FILE_LOOK_MS)
      else if (!(await this.untilSaved(before, abort))) return false
      const io = before && !this.hasMoved(before) ? before : this.fileIO()
      if (!io) continue
      if (before && io !== before) {
        log.info('return: the Set was saved under another name: its lanes read from that file', {
          file: this.automation.setPath,
        })
      }
      if (await this.readFile(io)) return true
      log.warn(
        "return: the saved Set's lanes couldn't be read as Live has them: waiting for another save",
      )
    }
    return false
  }

  again(): Promise<number> {
    const { lanes } = this.automation
    return forReturn(lanes.current, () => lanes.returnReadAgain())
  }

  put(base: Doc, mine: Doc, point: Doc): boolean {
    return this.automation.lanes.putReturn(base, mine, point)
  }

  asRead(): LaneRecord[] | null {
    return this.automation.lanes.returnLanesRead()
  }

  ended(merged: boolean): void {
    this.known = new Set()
    if (!merged) this.automation.stop()
    this.automation.lanes.returnMerged()
  }

  private async readRealTime(abort: Abort, how: LanesWait): Promise<boolean | 'file'> {
    const { automation } = this
    const { log, bridge, computer } = this.deps
    const { clock } = computer
    const { io: given, live, liveRetries, liveRetryMs } = automation.options
    if (given) return given.mode === 'live' ? this.hold(given) : 'file'
    if (!automation.realTimePossible) {
      log.info("a return reads Live's lanes from the Set's file", {
        live,
        ready: liveAutomationReady(bridge.welcome),
      })
      return 'file'
    }
    const began = clock.monotonic()
    let wait: WaitHandle | undefined
    const cancelStall = clock.after(how.stalledMs, () => (wait = how.stalled()), true)
    const givenUp = (): boolean => {
      const declined = wait?.declined()
      if (declined) throw declined
      return abort()
    }
    try {
      for (let tries = 1; !givenUp(); tries++) {
        const io = automation.newRealTimeIO((docId) => this.known.has(docId))
        let failure: unknown
        const isRead = await this.hold(io).catch((error: unknown) => {
          failure = error
          return false
        })
        const fields = { tries, waitedMs: clock.monotonic() - began }
        if (isRead) {
          if (tries > 1)
            log.info("return: the real-time automation started: Live's lanes read", fields)
          return true
        }
        automation.stop()
        if (givenUp()) break
        const error = failure === undefined ? undefined : messageOf(failure)
        if ((failure !== undefined && !mayStartLater(failure)) || tries > liveRetries) {
          log.warn(
            "a return can't read Live's lanes in real time: it reads them from the Set's file",
            { error, ...fields },
          )
          automation.giveUpRealTime()
          return 'file'
        }
        if (tries === 1) {
          how.waiting()
          log.info('return: waiting for the real-time automation inside Live to start', { error })
        }
        for (let left = liveRetryMs; left > 0 && !givenUp(); left -= RETRY_STEP_MS) {
          await pause(clock, Math.min(left, RETRY_STEP_MS))
        }
      }
      return false
    } finally {
      cancelStall()
      wait?.end()
    }
  }

  /** Whether Live's lanes are now read and held for the merge. */
  private async hold(io: AutomationIo): Promise<boolean> {
    const { lanes } = this.automation
    await lanes.start(io, 'return')
    return lanes.current === io && lanes.returnRead
  }

  private readFile(io: AutomationIo): Promise<boolean> {
    return forReturn(io, () => this.hold(io)).catch((error: unknown) => {
      this.deps.log.warn("return: the saved Set's lanes couldn't be read", {
        error: messageOf(error),
      })
      return false
    })
  }

  private fileIO(): AutomationIo | undefined {
    const { options, setPath } = this.automation
    if (options.io) return options.io.mode === 'save' ? options.io : undefined
    return setPath === undefined ? undefined : this.automation.fileIO(setPath)
  }

  private hasMoved(io: AutomationIo): boolean {
    const { options, setPath } = this.automation
    return !options.io && io instanceof AlsFileIO && setPath !== undefined && setPath !== io.path
  }

  /** True once the Set was saved, under its name or another. */
  private async untilSaved(io: AutomationIo, abort: Abort): Promise<boolean> {
    this.automation.stop()
    const before = io.savesSeen
    let reported = false
    const saved = (): boolean => (before === undefined ? reported : io.savesSeen! > before)
    try {
      await io.start(() => (reported = true))
      while (!abort() && !saved() && !this.hasMoved(io))
        await pause(this.deps.computer.clock, SAVE_LOOK_MS)
      return !abort()
    } finally {
      io.stop()
    }
  }
}
