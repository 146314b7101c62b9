// Loaded before a program's own modules: compiled code is kept between runs, and child processes
// (the test runner starts one for each file) use the same cache.
import { enableCompileCache } from 'node:module'
import { fileURLToPath } from 'node:url'

process.env.NODE_COMPILE_CACHE ??= fileURLToPath(
  new URL('../node_modules/.cache/node', import.meta.url),
)
enableCompileCache(process.env.NODE_COMPILE_CACHE)
