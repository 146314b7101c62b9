// Windows' reg.exe over the keys of a test, by their whole names. As the real one, it prints in the
// console's code page, where other letters than ASCII's are lost, and exports to a file as UTF-16.
import { writeFileSync } from 'node:fs'
import type { CommandOutcome } from '../../../app/engine/live/index.ts'

export type RegistryKeys = Record<string, Record<string, string>>

export const SHELL_FOLDERS =
  'HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders'

const ROOTS = { HKCU: 'HKEY_CURRENT_USER', HKLM: 'HKEY_LOCAL_MACHINE' }
const LINE_BYTES = 20

export function regExe(keys: RegistryKeys) {
  return ([request, asked = '', ...rest]: readonly string[]): CommandOutcome => {
    // Short roots are spelled out, because `keys` has whole names.
    const key = asked.replace(/^HK(CU|LM)(?=\\)/, (root) => ROOTS[root as keyof typeof ROOTS])
    // The added backslash lets a key match itself and its subkeys, but not a neighbour: "Run"
    // doesn't find "RunOnce".
    const found = Object.entries(keys).filter(([name]) => `${name}\\`.startsWith(`${key}\\`))
    if (found.length === 0) return { code: 1, stdout: '' }
    if (request === 'export') {
      const parts = found.map(([name, values]) => [`[${name}]`, ...exported(values), ''])
      const lines = ['Windows Registry Editor Version 5.00', '', ...parts.flat(), '']
      // The byte order mark comes first, and an existing file is overwritten.
      writeFileSync(rest[0]!, `\uFEFF${lines.join('\r\n')}`, 'utf16le')
      return { code: 0, stdout: 'The operation completed successfully.\r\n' }
    }
    const lines = found.flatMap(([name, values]) => [
      name,
      ...Object.entries(values).map(([value, text]) => `    ${value}    REG_SZ    ${text}`),
    ])
    return { code: 0, stdout: lines.join('\r\n').replace(/[^\0-\x7f]/g, '\uFFFD') }
  }
}

const exported = (values: Record<string, string>): string[] =>
  Object.entries(values).map(([name, text]) => {
    // A text with a percent sign is exported as an expandable string, in hex; others are quoted,
    // with backslashes and quotes escaped.
    if (!text.includes('%')) return `"${name}"="${text.replace(/[\\"]/g, '\\$&')}"`
    // The closing null counts too: "A%" gives 41,00,25,00,00,00.
    const bytes = [...Buffer.from(`${text}\0`, 'utf16le')].map((byte) =>
      byte.toString(16).padStart(2, '0'),
    )
    // Twenty bytes to a line, so 46 bytes make lines of 20, 20 and 6, joined by a comma and a
    // backslash.
    const lines = Array.from({ length: Math.ceil(bytes.length / LINE_BYTES) }, (_, line) =>
      bytes.slice(line * LINE_BYTES, (line + 1) * LINE_BYTES).join(),
    )
    return `"${name}"=hex(2):${lines.join(',\\\r\n  ')}`
  })
