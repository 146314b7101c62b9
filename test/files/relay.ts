// A relay in a process of its own, which reports how much memory it needed.
import { startRelay, testConfig } from '@vantoro/relay'

const relay = await startRelay(testConfig({ dataDir: process.argv[2]!, maxBlobBytes: 2 ** 40 }))
const { record, editorKey } = relay.rooms.create('Song')
process.send!({ url: `${relay.url}/api/rooms/${record.id}`, key: editorKey })
process.on('message', () => process.send!(process.resourceUsage().maxRSS * 1024))
process.on('disconnect', () => process.exit())
