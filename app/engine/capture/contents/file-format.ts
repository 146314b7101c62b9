// Whether this Live reads the format of a file that a collaborator's Live saved.
import { readXmlHead } from '../../live/index.ts'
import type { Welcome } from '../../live/index.ts'
import { alsBuildOf, fileReadableHere, liveFormatOf } from '../../setup/index.ts'
import type { FileReadable } from '../../setup/index.ts'

const HEAD = 4096

/** One verdict for each content. */
export class FileFormats {
  private readonly verdicts = new Map<string, FileReadable>()
  private readonly numbers = new Map<string, number | null>()

  /** The number of the format, by which device parameters are laid out. */
  numberOf(sha: string, path: string): number | null {
    let number = this.numbers.get(sha)
    if (number === undefined) {
      try {
        number = alsBuildOf(readXmlHead(path, HEAD)).minor?.at(-1) ?? null
      } catch {
        return null
      }
      this.numbers.set(sha, number)
    }
    return number
  }

  check(sha: string, path: string, welcome: Welcome | null | undefined): FileReadable {
    const { program, version } = welcome?.live ?? {}
    // The person may update Live and come back into the running session.
    const key = `${sha} ${version} ${program}`
    let verdict = this.verdicts.get(key)
    if (!verdict) {
      try {
        const head = readXmlHead(path, HEAD)
        verdict = fileReadableHere(head, { format: liveFormatOf(program, version), version })
      } catch {
        // Whoever loads the file will say what is wrong with it.
        verdict = { ok: true }
      }
      this.verdicts.set(key, verdict)
    }
    return verdict
  }
}
