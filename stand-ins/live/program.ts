// Loaded into every Node of an app's environment on Windows: the one that bears Live's name runs the
// script of the virtual Live's program, and nothing else.
import { existsSync } from 'node:fs'
import { pathToFileURL } from 'node:url'

const script = `${process.execPath}.mjs`
if (existsSync(script)) {
  await import(pathToFileURL(script).href)
  // Else Node would take the Set that it was given for its program.
  await new Promise(() => {})
}
