// Cuts a program's output into lines as it arrives, in bounded memory however much a plug-in prints.

const LONGEST_LINE = 16 * 1024

export class LineReader {
  private partial = ''
  private readonly onLine: (line: string, terminated: boolean) => void

  /** Of an overlong line only the end is passed on: that is where a result may be glued. */
  constructor(onLine: (line: string, terminated: boolean) => void) {
    this.onLine = onLine
  }

  push(text: string): void {
    const lines = (this.partial + text).split('\n')
    this.partial = lines.pop()!.slice(-LONGEST_LINE)
    for (const line of lines) {
      this.onLine((line.endsWith('\r') ? line.slice(0, -1) : line).slice(-LONGEST_LINE), true)
    }
  }

  end(): void {
    if (this.partial) this.onLine(this.partial, false)
    this.partial = ''
  }
}
