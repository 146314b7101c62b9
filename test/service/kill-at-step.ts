// Loaded into an engine: ends it as by `kill -9` at one of its steps that others can see. A step is a
// message to Live or the relay, or a file put in its place, and counts before and after.
import { promises } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { Socket } from 'node:net'

type Write = (this: Socket, ...message: unknown[]) => boolean

let stepsLeft = Number(process.env.KILL_AT_STEP)
// For this process only, and none that it starts.
delete process.env.KILL_AT_STEP

const step = (): void => {
  if (--stepsLeft === 0) process.kill(process.pid, 'SIGKILL')
}

const { rename } = promises
promises.rename = async (from, to) => {
  step()
  await rename(from, to)
  step()
}
syncBuiltinESMExports()

const write = Reflect.get(Socket.prototype, 'write') as Write
Socket.prototype.write = function (this: Socket, ...message: unknown[]) {
  step()
  const isFlushed = write.apply(this, message)
  step()
  return isFlushed
}
