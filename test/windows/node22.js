// What Node 24 has and Node 22 lacks, as far as Vantoro needs it.
Promise.try ??= async (work) => work()
RegExp.escape ??= (text) => text.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&')
globalThis.AsyncDisposableStack ??= class {
  #cleanups = []
  defer(cleanup) {
    this.#cleanups.push(cleanup)
  }
  async disposeAsync() {
    while (this.#cleanups.length > 0) await this.#cleanups.pop()()
  }
}
{
  // Wine 8 refuses keep-alive on a socket that isn't connected yet, and then every `fetch` fails.
  const { Socket } = process.getBuiltinModule('node:net')
  const setKeepAlive = Reflect.get(Socket.prototype, 'setKeepAlive')
  Socket.prototype.setKeepAlive = function (...settings) {
    return this.connecting ? this : setKeepAlive.apply(this, settings)
  }
  // Node 22 loses names that aren't ASCII when it copies a folder without a filter.
  const fs = process.getBuiltinModule('node:fs')
  const { cpSync } = fs
  fs.cpSync = (from, to, options) => cpSync(from, to, { filter: () => true, ...options })
  process.getBuiltinModule('node:module').syncBuiltinESMExports()
}
