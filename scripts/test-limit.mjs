// Loaded into each test file's process. A test that times out is reported, but what it started may keep
// the process alive, and the runner waits for that without end.
const LIMIT_MS = 20 * 60_000

if (process.env.NODE_TEST_CONTEXT) {
  const end = () => {
    console.error(`${process.argv[1]} hasn't ended after ${LIMIT_MS / 60_000} minutes`)
    process.exit(1)
  }
  setTimeout(end, LIMIT_MS).unref()
}
