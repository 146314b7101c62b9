// A real child process behind the interface of the platform's utility processes.
import { fork } from 'node:child_process'
import type { ForkOptions, UtilityProcess } from '../../app/main/shell/index.ts'

export interface ForkedProcess extends UtilityProcess {
  readonly pid: number | undefined
  readonly exited: Promise<number>
}

export function forkUtility(script: string, args: string[], { env }: ForkOptions): ForkedProcess {
  const child = fork(script, args, {
    env,
    execArgv: ['--import', import.meta.resolve('./parent-port.ts')],
    serialization: 'advanced',
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  })
  const exited = new Promise<number>((resolve) => {
    child.on('close', (code) => resolve(code ?? 1))
    child.on('error', () => resolve(1))
  })
  return {
    pid: child.pid,
    exited,
    // A message to a process that has just ended is lost silently, as on Electron.
    postMessage: (message) => void child.send(message as object, () => {}),
    onMessage: (listener) => void child.on('message', listener),
    onExit: (listener) => void exited.then(listener),
    // Node tells nothing before such an exit.
    onFatalError: () => {},
    kill: () => void child.kill('SIGKILL'),
  }
}
