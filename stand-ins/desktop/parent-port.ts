// Loaded into a forked script before its own code: gives it Electron's `process.parentPort`.
import { EventEmitter } from 'node:events'
import { isMainThread } from 'node:worker_threads'

if (isMainThread && process.send) {
  const port = Object.assign(new EventEmitter(), {
    postMessage(message: object): void {
      if (process.connected) process.send?.(message)
    },
  })
  // Messages wait for the first listener, as on Electron's port.
  const early: unknown[] = []
  process.on('message', (data) => {
    if (early.length > 0 || !port.emit('message', { data })) early.push(data)
  })
  port.on('newListener', (event) => {
    if (event !== 'message') return
    queueMicrotask(() => {
      for (const data of early.splice(0)) port.emit('message', { data })
    })
  })
  // Ctrl+C reaches every process of the terminal, but the parent stops this one in order.
  process.on('SIGINT', () => {})
  process.on('disconnect', () => process.exit(1))
  Object.assign(process, { parentPort: port })
}
