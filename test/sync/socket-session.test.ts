import { test } from 'node:test'
import { runSocketSession } from './socket-session.ts'

// A minute and more of it: `npm run soak -- --seeds 0 --real 60`.
test('people share one session through a relay that dies and a network that breaks', async () => {
  await runSocketSession(6000)
})
