#!/usr/bin/env node
// The scanner as a program, for `KESTRIN_LIVE_PLUGIN_SCANNER`.
import { runScanner } from './scanner.ts'

const { code, stdout } = runScanner(process.argv.slice(2))
console.log(stdout)
process.exitCode = code
