// The operating system around the app. It shows nothing and opens nothing: it keeps what it was asked.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import type {
  Bounds,
  DesktopNotification,
  Dialogs,
  Encryption,
  MenuItem,
  Picture,
  SaveDialog,
  System,
  TrayIcon,
} from '../../app/main/shell/index.ts'

/**
 * Plays the system's side for the app: tray, notifications, clipboard, pictures, dialogs and
 * encryption. What the app asks for is kept in public fields, and what it reads back, such as idle
 * time, pictures or dialog answers, comes from fields set beforehand. The tray holds the last menu
 * it was given and runs an item's click when that is chosen by its label. Only the key store does
 * real work, with a key file that is made on first use and read again at each call.
 */
class StandInTray implements TrayIcon {
  readonly icon: string
  readonly click: () => void
  toolTip = ''
  menu: MenuItem[] = []
  /**
   * Goes up with each `setMenu`, also when the items are the same.
   */
  menusBuilt = 0

  constructor(icon: string, click: () => void) {
    this.icon = icon
    this.click = click
  }

  get labels(): string[] {
    // Separators keep their place as '-', so a label's index is also its item's index in `menu`.
    // `choose` depends on that.
    return this.menu.map((item) => (item === 'separator' ? '-' : item.label))
  }

  choose(label: string): void {
    // An unknown label gives index -1 and so no item, which throws below like an item without a
    // click. Of two equal labels the first is taken.
    const item = this.menu[this.labels.indexOf(label)]
    if (item === 'separator' || !item?.click) throw new Error(`"${label}" can't be chosen`)
    item.click()
  }

  setToolTip(text: string): void {
    this.toolTip = text
  }

  setMenu(items: MenuItem[]): void {
    this.menu = items
    this.menusBuilt++
  }
}

export class StandInSystem implements System {
  readonly notifications: DesktopNotification[] = []
  readonly opened: { how: 'browser' | 'path' | 'folder'; target: string }[] = []
  /** By the file's path. */
  readonly pictures = new Map<string, Picture>()
  tray: StandInTray | undefined
  notifies = true
  clipboard = ''
  /** Seconds without input. */
  idle = 0

  createTray(icon: string, onClick: () => void): TrayIcon {
    return (this.tray = new StandInTray(icon, onClick))
  }

  idleSeconds = (): number => this.idle
  screenList = [{ x: 0, y: 0, width: 1920, height: 1080 }]
  screens = (): Bounds[] => this.screenList
  canNotify = (): boolean => this.notifies
  notify = (notification: DesktopNotification): void => void this.notifications.push(notification)
  readClipboard = async (): Promise<string> => this.clipboard
  writeClipboard = async (text: string): Promise<void> => void (this.clipboard = text)
  loadPicture = (path: string): Picture | null => this.pictures.get(path) ?? null
  fileIcon = async (path: string): Promise<Picture | null> => this.loadPicture(path)

  async openInBrowser(target: string): Promise<void> {
    this.opened.push({ how: 'browser', target })
  }

  async openPath(target: string): Promise<string> {
    // Failure is a returned text and success an empty one; nothing is thrown, and a failed attempt
    // isn't recorded.
    if (!existsSync(target)) return 'Failed to open path'
    this.opened.push({ how: 'path', target })
    return ''
  }

  showInFolder(target: string): void {
    this.opened.push({ how: 'folder', target })
  }
}

/** A dialog takes the next of `answers`, and is cancelled when there is none. */
export class StandInDialogs implements Dialogs {
  readonly shown: Record<string, unknown>[] = []
  /** A path, or the label of a button. */
  readonly answers: string[] = []

  showError(title: string, message: string): void {
    this.shown.push({ title, message })
  }

  async ask(question: Parameters<Dialogs['ask']>[0]): Promise<number> {
    const answer = this.show(question)
    // Without an answer the last button counts as the cancelling one: index 2 of three.
    return answer === null ? question.buttons.length - 1 : question.buttons.indexOf(answer)
  }

  chooseSaveFile = async (dialog: SaveDialog): Promise<string | null> => this.show({ ...dialog })
  chooseFolder = async (title: string): Promise<string | null> => this.show({ title })

  private show(dialog: Record<string, unknown>): string | null {
    this.shown.push(dialog)
    // Each question or chooser uses up one answer, in the order they are shown. `showError` takes
    // none.
    return this.answers.shift() ?? null
  }
}

const CIPHER = 'aes-256-gcm'
/**
 * `encrypt` and `decrypt` both cut by these lengths, so changing one makes stored values
 * unreadable.
 */
const NONCE_BYTES = 12
const TAG_BYTES = 16

/** Real encryption, with a key in a file where a system would have its key store. */
export class StandInKeyStore implements Encryption {
  available = true
  name = 'gnome_libsecret'
  private readonly file: string

  constructor(file: string) {
    this.file = file
  }

  isAvailable = (): boolean => this.available
  backend = (): string => this.name

  /**
   * The result is the 3-byte prefix, the nonce, the sealed text and the tag: 'hello' becomes 3 +
   * 12 + 5 + 16 = 36 bytes. The nonce is new each time, so equal texts give different bytes.
   */
  encrypt(text: string): Buffer {
    const nonce = randomBytes(NONCE_BYTES)
    const cipher = createCipheriv(CIPHER, this.key(), nonce)
    const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    return Buffer.concat([Buffer.from('v11'), nonce, sealed, cipher.getAuthTag()])
  }

  decrypt(bytes: Buffer): string {
    const body = bytes.subarray('v11'.length)
    const decipher = createDecipheriv(CIPHER, this.key(), body.subarray(0, NONCE_BYTES))
    // Has to be set before `final()`, which throws when the key, the nonce or the data doesn't
    // match the tag.
    decipher.setAuthTag(body.subarray(-TAG_BYTES))
    const sealed = body.subarray(NONCE_BYTES, -TAG_BYTES)
    return Buffer.concat([decipher.update(sealed), decipher.final()]).toString()
  }

  private key(): Buffer {
    // Checked before the file is touched, so an unavailable store makes no key, and both
    // directions throw.
    if (!this.available) throw new Error('Encryption is not available.')
    if (!existsSync(this.file)) {
      mkdirSync(dirname(this.file), { recursive: true })
      // AES-256 needs exactly 32 bytes. If the file is lost a new key is made, and what was
      // encrypted before can't be decrypted any more.
      writeFileSync(this.file, randomBytes(32), { mode: 0o600 })
    }
    return readFileSync(this.file)
  }
}
