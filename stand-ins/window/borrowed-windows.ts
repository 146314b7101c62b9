// The windows of borrowed plug-ins: a canvas for each, which takes the person's mouse and keys, and the
// plug-ins' sound. Pictures arrive as changed rectangles and never redraw the page.
import type { LendPicture, LendViewEvent } from '../../app/engine/service/index.ts'
import type { Page } from './page.ts'

const RATE = 44100
/** How far behind its arrival a block is played, so that the next one is there in time. */
const BUFFER_S = 0.06
const MOST_BEHIND_S = 0.4
const BUTTONS = ['left', 'middle', 'right']
const WHEEL_STEP = 120

/**
 * One bit for each modifier, with Ctrl and Meta sharing the second: Shift and Alt together give 5.
 */
const modsOf = ({ shiftKey, ctrlKey, metaKey, altKey }: MouseEvent | KeyboardEvent): number =>
  (shiftKey ? 1 : 0) | (ctrlKey || metaKey ? 2 : 0) | (altKey ? 4 : 0)

function paint(
  canvas: HTMLCanvasElement,
  {
    W,
    H,
    rgba,
    x = 0,
    y = 0,
    w = W,
    h = H,
  }: LendPicture & Partial<Record<'x' | 'y' | 'w' | 'h', number>>,
): void {
  // Setting a canvas's size clears it, even to the same value, so this is done only on a real
  // change. Otherwise each small rectangle would wipe the rest of the picture.
  if (canvas.width !== W || canvas.height !== H) Object.assign(canvas, { width: W, height: H })
  // Without a rectangle the picture covers the whole of W by H. `rgba` must hold exactly w * h * 4
  // bytes, or `ImageData` throws.
  canvas.getContext('2d')?.putImageData(new ImageData(new Uint8ClampedArray(rgba), w, h), x, y)
}

export class BorrowedWindows {
  private readonly page: Pick<Page, 'ask'>
  private readonly canvases = new Map<string, HTMLCanvasElement>()
  /** By device, when its last block ends. */
  private readonly playedUntil = new Map<string, number>()
  private audio: AudioContext | undefined

  constructor(page: Pick<Page, 'ask'>) {
    this.page = page
  }

  receive(event: LendViewEvent): void {
    if (event.t === 'frame') paint(this.canvasOf(event.dev), event)
    else if (event.t === 'audio') this.sound(event.dev, event.frames, event.audio)
  }

  /**
   * Gives the same element each time for a device, so the page can ask again without losing the
   * picture or the listeners. A frame for a new device creates its canvas as well.
   */
  canvasOf(deviceId: string): HTMLCanvasElement {
    const known = this.canvases.get(deviceId)
    if (known) return known
    const canvas = Object.assign(document.createElement('canvas'), { tabIndex: 0 })
    canvas.ariaLabel = "The plug-in's window"
    this.canvases.set(deviceId, canvas)
    this.listen(deviceId, canvas)
    // After a reload the page has missed the pieces so far.
    void this.page.ask('lend.picture', { deviceId }).then((answer) => {
      if (answer.ok && answer.result) paint(canvas, answer.result)
    })
    return canvas
  }

  /** A browser starts sound only on a person's action. */
  play(deviceId: string, on: boolean): void {
    // Created once and then kept when playing stops. Until it exists, `sound` drops the blocks
    // that arrive.
    if (on) this.audio ??= new AudioContext({ sampleRate: RATE })
    void this.page.ask('lend.play', { deviceId, on })
  }

  note(deviceId: string, pitch: number, on: boolean): void {
    const event = on ? ['on', pitch, 100, 0] : ['off', pitch, 0]
    void this.page.ask('lend.notes', { deviceId, events: [event] })
  }

  private listen(deviceId: string, canvas: HTMLCanvasElement): void {
    const send = (...events: unknown[]): void =>
      void this.page.ask('lend.input', { deviceId, events })
    const mouse = (kind: string, event: MouseEvent, delta = 0): void => {
      // Turns page pixels into the plug-in's own: a canvas 640 wide shown at 320 has a scale of 2,
      // so an offset of 50 becomes 100. The width's scale serves both axes, so the page must keep
      // the proportions.
      const scale = canvas.width / canvas.clientWidth
      const [x, y] = [event.offsetX, event.offsetY].map((at) => Math.round(at * scale))
      // A button beyond the third isn't in the list and is sent as `left`.
      send(['m', kind, x, y, BUTTONS[event.button] ?? 'left', delta, modsOf(event)])
    }
    const key = (kind: string, event: KeyboardEvent): void => {
      // Tab leaves the canvas.
      if (event.key === 'Tab' || event.keyCode === 0) return
      event.preventDefault()
      const typed = kind === 'down' && event.key.length === 1
      // Only keys whose name is a single character type something: "a" sends `down` and then
      // `char` 97, while "Enter" sends only `down`. Both go in one request, which keeps them in
      // order.
      const character = typed ? [['k', 'char', event.key.charCodeAt(0), modsOf(event)]] : []
      send(['k', kind, event.keyCode, modsOf(event)], ...character)
    }
    // A drag goes on outside the picture.
    canvas.onpointerdown = ({ pointerId }) => canvas.setPointerCapture(pointerId)
    canvas.onmousedown = (event) => mouse('down', event)
    canvas.onmousemove = (event) => mouse('move', event)
    canvas.onmouseup = (event) => mouse('up', event)
    canvas.ondblclick = (event) => mouse('dbl', event)
    // Keeps the browser's menu from opening over the plug-in's window on a right click.
    canvas.oncontextmenu = (event) => event.preventDefault()
    canvas.onwheel = (event) => {
      event.preventDefault()
      // Only the direction counts, so a delta of 3 and one of 300 both give one step. Scrolling
      // down sends -120, and scrolling right sends 120.
      if (event.deltaY) mouse('wheel', event, -Math.sign(event.deltaY) * WHEEL_STEP)
      else mouse('hwheel', event, Math.sign(event.deltaX) * WHEEL_STEP)
    }
    canvas.onkeydown = (event) => key('down', event)
    canvas.onkeyup = (event) => key('up', event)
  }

  private sound(deviceId: string, frames: number, samples: Float32Array): void {
    const { audio } = this
    if (!audio) return
    const until = this.playedUntil.get(deviceId) ?? 0
    // Drops the block when too much is already queued, so the delay can't keep growing. At time
    // 10, a queue that lasts until 10.5 is beyond 10.4, and the block is skipped.
    if (until > audio.currentTime + MOST_BEHIND_S) return
    const buffer = audio.createBuffer(2, frames, RATE)
    // The samples are interleaved: frame 3 has its left value at index 6 and its right one at 7.
    for (const channel of [0, 1]) {
      buffer.copyToChannel(
        Float32Array.from({ length: frames }, (_, i) => samples[2 * i + channel]!),
        channel,
      )
    }
    // While a queue remains, the block starts exactly where the last one ends, without a gap. At
    // time 10, a queue until 10.03 gives 10.03; one that ran out at 9.9 gives 10.06, which builds
    // the reserve again.
    const start = until > audio.currentTime ? until : audio.currentTime + BUFFER_S
    const source = new AudioBufferSourceNode(audio, { buffer })
    source.connect(audio.destination)
    source.start(start)
    this.playedUntil.set(deviceId, start + buffer.duration)
  }
}
