// The Control Surface slots inside Live's "Preferences.cfg", a binary file of an undocumented layout.
// They are 21 texts in a row, three to a slot; nothing else of the file is understood.

export const KEPT_SLOTS = 7
const MOST_LOGGED_SLOTS = 8
const LONGEST_TEXT = 256

export const OUTPUT_PORTS = 'MidiOutDevicePreferences'
/** The name with its length before it. The slots follow its last occurrence. */
export const ANCHOR = Buffer.from(`\x18${OUTPUT_PORTS}`, 'latin1')

export interface SurfaceSlot {
  script: string
  input: string
  output: string
}

export interface SlotRun {
  start: number
  end: number
  slots: SurfaceSlot[]
}

/** The slots as Live's log listed them, when it did. */
export type SaidSlots = readonly SurfaceSlot[] | undefined

/** A text is its length in UTF-16 code units (32 bits, little-endian), then those units. */
export function readText(bytes: Buffer, offset: number): { text: string; end: number } | undefined {
  if (offset + 4 > bytes.length) return undefined
  const length = bytes.readUInt32LE(offset)
  const end = offset + 4 + 2 * length
  if (length < 1 || length > LONGEST_TEXT || end > bytes.length) return undefined
  for (let at = offset + 4; at < end; at += 2) if (bytes.readUInt16LE(at) < 32) return undefined
  return { text: bytes.toString('utf16le', offset + 4, end), end }
}

export function writeText(text: string): Buffer {
  const bytes = Buffer.alloc(4 + 2 * text.length)
  bytes.writeUInt32LE(text.length)
  bytes.write(text, 4, 'utf16le')
  return bytes
}

export const slotBytes = (slots: readonly SurfaceSlot[]): Buffer =>
  Buffer.concat(
    slots.flatMap(({ script, input, output }) => [script, input, output].map(writeText)),
  )

function textEndsAt(bytes: Buffer, offset: number): boolean {
  for (let length = 1; length <= LONGEST_TEXT && offset - 4 - 2 * length >= 0; length++) {
    if (readText(bytes, offset - 4 - 2 * length)?.end === offset) return true
  }
  return false
}

function slotsAt(bytes: Buffer, start: number): SlotRun | undefined {
  const slots: SurfaceSlot[] = []
  let end = start
  while (slots.length < KEPT_SLOTS) {
    const script = readText(bytes, end)
    const input = script && readText(bytes, script.end)
    const output = input && readText(bytes, input.end)
    if (!script || !input || !output) return undefined
    slots.push({ script: script.text, input: input.text, output: output.text })
    end = output.end
  }
  return { start, end, slots }
}

/** By its shape: exactly 21 texts in a row, after the anchor. */
export function parseSurfaces(bytes: Buffer): SlotRun | undefined {
  const anchor = bytes.lastIndexOf(ANCHOR)
  if (anchor < 0) return undefined
  for (let start = anchor + ANCHOR.length; start < bytes.length; start++) {
    const run = slotsAt(bytes, start)
    if (run && !readText(bytes, run.end) && !textEndsAt(bytes, start)) return run
  }
  return undefined
}

/** By the bytes of the slots that are known, when they occur exactly once. */
export function locateSurfaces(bytes: Buffer, said: SaidSlots): SlotRun | undefined {
  if (!said?.length || said.length > MOST_LOGGED_SLOTS) return undefined
  const wanted = slotBytes(said)
  const start = bytes.indexOf(wanted)
  if (start < 0 || bytes.includes(wanted, start + 1)) return undefined
  return { start, end: start + wanted.length, slots: said.map((slot) => ({ ...slot })) }
}

export const findSurfaces = (bytes: Buffer, said: SaidSlots): SlotRun | undefined =>
  locateSurfaces(bytes, said) ?? parseSurfaces(bytes)
