// A script that answers with one prepared snapshot, in a thread of its own.
import { createServer } from 'node:net'
import { createInterface } from 'node:readline'
import { parentPort, workerData } from 'node:worker_threads'

const answers: Record<string, string> = {
  hello: '{"t":"welcome","proto":1,"script":"1.0.0"}\n',
  snapshot: workerData as string,
}

const server = createServer((socket) => {
  createInterface({ input: socket }).on('line', (line) => {
    const { t } = JSON.parse(line) as { t: string }
    socket.write(answers[t]!)
  })
})
server.listen(0, '127.0.0.1', () => parentPort?.postMessage(server.address()))
