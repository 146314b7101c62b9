// Loaded before a program's own modules, to have it start sooner. Compiled code is kept between runs, and
// child processes (the test runner starts one for each file) use the same cache. A relative import names its
// file in full: Node needn't look on the disk what it means, which takes a fifth of the time.
import { enableCompileCache, registerHooks } from 'node:module'
import { fileURLToPath } from 'node:url'

process.env.NODE_COMPILE_CACHE ??= fileURLToPath(
  new URL('../node_modules/.cache/node', import.meta.url),
)
enableCompileCache(process.env.NODE_COMPILE_CACHE)

/** Where a package lies is the same for all who import it, and Node looks into each folder above them. */
const packages = new Map()

registerHooks({
  resolve(specifier, context, next) {
    if (/^\.\.?\/.*\.ts$/.test(specifier)) {
      const { href } = new URL(specifier, context.parentURL)
      return { url: href, format: 'module-typescript', shortCircuit: true }
    }
    if (!specifier.startsWith('@vantoro/')) return next(specifier, context)
    const known = packages.get(specifier) ?? next(specifier, context)
    packages.set(specifier, known)
    return { ...known, shortCircuit: true }
  },
})
