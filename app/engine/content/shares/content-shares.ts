// Lets a patch's own sample files travel with it. A facade over the author's half and the receiving
// half, which also tells the content checks what lies in the share store.
import { messageOf } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import { onPluginPresence } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { PassLoop } from '../../peersound/index.ts'
import { isPluginDevice, relUnder } from '../../render/index.ts'
import type { ContentResult } from '../../render/index.ts'
import { windowsSubst } from '../../storage/index.ts'
import { devicesOf } from '../checks/index.ts'
import type { ContentSharesPort, LibraryShare } from '../checks/index.ts'
import { withinWin } from '../sandbox/index.ts'
import type {
  ContentSharesHooks,
  ContentSharesOptions,
  ContentSharesParts,
  ShareScope,
} from './options.ts'
import { CarriedShares } from './carried-shares.ts'
import { OwnShares } from './own-shares.ts'
import { ReceivedShares } from './received-shares.ts'
import { rerootShared } from './reroot.ts'
import { SHARE_LETTERS, ShareDrive } from './share-drive.ts'
import { ShareIndex } from './share-index.ts'
import { ShareNotices } from './share-notices.ts'
import { shareOf, sharesIn, topOf } from './share-store.ts'
import type { SharedFolder } from './share-store.ts'
import { SHARE_LIMITS } from './shareable.ts'

/**
 * Used when the options name no `evalMs`. `attach` passes 0 instead for its first pass.
 */
const EVAL_MS = 300
/**
 * Nothing sets a timer for the end of a `RETRY_MS` wait: when no change or presence event comes,
 * it's the beat that brings the next try about.
 */
const BEAT_MS = 5000

/**
 * One pass over the document's plug-in devices drives both halves, which work on the same `scope`:
 * it receives the shares that devices name, then offers this person's files. The other methods
 * answer the content checks from the index, the document and the two halves.
 */
export class ContentShares implements ContentSharesPort {
  private readonly enabled: boolean
  private readonly scope: ShareScope
  private readonly own: OwnShares
  private readonly received: ReceivedShares
  private readonly carried: CarriedShares

  constructor(
    ctx: SyncContext,
    parts: ContentSharesParts,
    hooks: ContentSharesHooks,
    options: ContentSharesOptions = {},
  ) {
    const { computer, clock, log } = ctx
    const { store } = parts.content
    // Either side can switch sharing off; an option that is left out counts as on.
    this.enabled = parts.content.enabled && options.enabled !== false
    this.scope = {
      ...parts,
      ctx,
      hooks,
      store,
      loop: new PassLoop({
        clock,
        delayMs: options.evalMs ?? EVAL_MS,
        // `pass` is synchronous: the async wrapper turns what it throws into a rejection.
        pass: async () => this.pass(),
        failed: (error) =>
          log.warn('looking after the shared content failed', { error: messageOf(error) }),
      }),
      drive: new ShareDrive(store, options.subst ?? windowsSubst(computer), computer, log),
      index: new ShareIndex(parts.dir, store, computer, log),
      notices: new ShareNotices(ctx, hooks),
      limits: { ...SHARE_LIMITS, ...options.limits },
      letters: options.letters ?? SHARE_LETTERS,
      alwaysFolders: options.folders ?? (() => []),
      realPath: options.realPath ?? ((path) => path),
    }
    // The halves take the finished `scope`. The letters go in as a function because they change
    // with the document.
    this.own = new OwnShares(this.scope, () => this.drives())
    this.received = new ReceivedShares(this.scope)
    this.carried = new CarriedShares(this.scope)
    // Comes last, so that the checks never get hold of an object whose halves aren't there yet.
    parts.content.setShares(this)
  }

  /** Starts the worker, until the returned function is called. */
  attach(): Cancel {
    const { ctx, loop, index, drive } = this.scope
    if (!this.enabled) return () => {}
    loop.start()
    index.load()
    // The letters are read after the index is loaded. The drives aren't waited for, as `attach`
    // returns at once.
    for (const letter of index.letters()) void drive.ensure(letter)
    const soon = (): void => this.touched()
    const subscriptions = [
      ctx.client.on('change', soon),
      onPluginPresence(ctx, soon),
      ctx.clock.every(BEAT_MS, () => void loop.evaluate(), true),
    ]
    // Devices that are in the document already send no change event, so the first pass is asked
    // for here.
    loop.schedule(0)
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe()
      loop.stop()
    }
  }

  /** A check's result or the view changed. */
  touched(): void {
    this.scope.loop.schedule()
  }

  /**
   * Shares the files of the person's own folders that the device reads. After a question, `folders` are those
   * that it named, and no other is shared. Answers a sentence, and never fails.
   */
  share(
    docId: string,
    { always = false, folders }: { always?: boolean; folders?: string[] | undefined } = {},
  ): Promise<string> {
    return this.own.share(docId, always, folders)
  }

  // ---- for the content checks ----

  drives(): string[] {
    // Letters from the index and from the document's shares, each once: S with S and T gives S and
    // T.
    const { ctx, index } = this.scope
    const named = sharesIn(ctx.client.doc).map(({ share }) => share.drive)
    return [...new Set([...index.letters(), ...named])]
  }

  nameOf(root: string): string | undefined {
    const { store } = this.scope
    // A root outside the store has no name here. The store itself takes the folder's name if there
    // is exactly one, or else a general one; a root below it takes the name of the folder with the
    // same top.
    if (!withinWin(root, store)) return undefined
    const [below, folders] = [relUnder(store, root), this.sharedFolders()]
    if (below === '') return folders.length === 1 ? folders[0]!.name : 'Shared files'
    return folders.find(({ dir }) => topOf(dir) === topOf(below))?.name
  }

  reroot(content: ContentResult): ContentResult {
    const faces = [...this.own.unproven.faces(), ...this.sharedFolders()]
    return rerootShared(content, this.scope.store, faces)
  }

  libShare(deviceId: string, library: string): LibraryShare | undefined {
    // The share in the document decides: a library that it names is the receiving half's matter,
    // even on the author's computer, and any other is the author's half's.
    const share = shareOf(this.scope.ctx.client.doc.get(deviceId))
    const lib = share?.libs.find(({ name }) => name === library)
    return share && lib
      ? this.received.libShare(deviceId, share, lib)
      : this.own.libShare(deviceId, library)
  }

  private sharedFolders(): SharedFolder[] {
    return sharesIn(this.scope.ctx.client.doc).flatMap(({ share }) => share.libs)
  }

  /**
   * Noting a share before the next device is looked at lets `carry` use it for copies further on
   * in the same pass; a copy that came earlier waits for another pass.
   */
  private pass(): void {
    const { ctx, index } = this.scope
    index.load()
    for (const device of devicesOf(ctx.client.doc).filter(isPluginDevice)) {
      const share = shareOf(device)
      if (share) {
        this.received.receive(device.id, share)
        this.carried.note(share)
      }
      // A viewer still receives shares, but neither changes the document nor offers files.
      if (ctx.client.role === 'viewer') continue
      // Goes before `offer`, which leaves out earlier libraries whose folders the device's share
      // already names.
      this.carried.carry(device)
      this.own.offer(device.id)
    }
  }
}
