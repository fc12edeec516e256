import { existsSync } from 'node:fs'
import { copyFile, mkdir, readdir, rename, rm, writeFile } from 'node:fs/promises'
import { join, parse } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import type { BrowserDownload, BrowserEvent } from '../../renderer/contracts/records/hosts/browser.ts'
import { HostError } from '../http/hostError.ts'
import type { PageBrowser } from './pageBrowser.ts'

type Begun = { frameId: string; guid: string; url: string; suggestedFilename: string }
type Progress = {
  guid: string
  totalBytes: number
  receivedBytes: number
  state: 'inProgress' | 'completed' | 'canceled'
}

type Known = BrowserDownload & {
  path?: string
  /** The page that offered the file. A download that began in a frame has the frame's id instead. */
  pageId: string
  /**
   * Whether the download started without a click of the user, or with one that had already started another
   * download. Its file is kept aside until the user accepts it.
   */
  isHeld?: boolean
}

/**
 * How many downloads that started without the user's click may wait for the user. Further ones are cancelled.
 * Counts those of all pages, because they share the disk, and a page could use many frames.
 */
const MAX_HELD = 3
/**
 * Larger downloads that started without the user's click are cancelled, because an endless one would fill the
 * disk.
 */
const MAX_HELD_BYTES = 2 * 1024 ** 3
const LASTING_MS = 1000
const PAUSE_TRIES = 10

export type Downloads = ReturnType<typeof createDownloads>

/** Downloads files under names that the browser generates, and renames them once they are complete. */
export function createDownloads(options: {
  /** Returns the folder for unfinished downloads. It changes if the user installs another browser. */
  unfinishedDir(): string
  folder: string
  tell(event: BrowserEvent): void
}) {
  const { unfinishedDir, folder, tell } = options
  const downloads = new Map<string, Known>()
  const dropped = new Set<string>()
  let browser: PageBrowser | undefined
  /** The time of the click that started the last download. Each click allows only one. */
  let usedPress: number | undefined

  function update(id: string, change: Partial<Known>) {
    const known = downloads.get(id)
    if (!known) return
    const next = { ...known, ...change }
    downloads.set(id, next)
    tell({ type: 'download-updated', download: withoutPath(next) })
  }

  async function follow({ guid, totalBytes, receivedBytes, state }: Progress) {
    if (!downloads.has(guid)) return
    const sizes = {
      receivedBytes: Math.round(receivedBytes),
      totalBytes: Math.max(0, Math.round(totalBytes)),
    }
    if (state === 'inProgress') {
      const isEndless = downloads.get(guid)?.isHeld && receivedBytes > MAX_HELD_BYTES
      update(guid, { ...sizes, ...(isEndless && { isHeld: false, canResume: false }) })
      // The page or the browser may have cancelled the download already, so ignore errors.
      return isEndless ? drop(guid).catch(() => undefined) : undefined
    }
    const endTime = Date.now()
    if (state === 'completed' && downloads.get(guid)?.isHeld) return update(guid, { ...sizes, endTime })
    // The browser also reports this when the connection was lost, so check whether we have cancelled the
    // download.
    if (state === 'canceled')
      return update(guid, {
        ...sizes,
        state: dropped.delete(guid) ? 'cancelled' : 'interrupted',
        canResume: false,
        endTime,
      })
    update(guid, sizes)
    await keep(guid, endTime)
  }

  async function keep(id: string, endTime: number) {
    try {
      const path = await keepDownload(join(unfinishedDir(), id), folder, find(id).filename)
      update(id, { state: 'completed', endTime, path, filename: parse(path).base })
    } catch {
      update(id, { state: 'interrupted', endTime })
    }
  }

  async function drop(id: string) {
    const { isHeld, endTime } = find(id)
    if (isHeld && endTime) return rm(join(unfinishedDir(), id), { force: true })
    dropped.add(id)
    await browser?.send<void>('Browser.cancelDownload', { guid: id })
  }

  /**
   * Pauses or resumes a download through our browser extension, because the debugging protocol can't. The
   * extension finds the download by its file name, which is our id. Returns whether it was found.
   */
  async function steer(id: string, action?: 'pause' | 'resume'): Promise<boolean> {
    const extension = await browser?.extension()
    const act = action ? `if (download) await chrome.downloads.${action}(download.id)` : ''
    const isKnown = await extension?.run<boolean>(`(async () => {
      const all = await chrome.downloads.search({ state: 'in_progress' })
      const download = all.find(({ filename }) => filename.endsWith(${JSON.stringify(id)}))
      ${act}
      return download !== undefined
    })()`)
    return isKnown ?? false
  }

  /**
   * Marks a download as pausable once it has lasted a while. Retries, because the browser extension that
   * pauses downloads may still be starting, and is notified of new downloads a little late.
   */
  async function offerPause(id: string) {
    for (let tries = 0; tries < PAUSE_TRIES; tries += 1) {
      await wait(LASTING_MS, undefined, { ref: false })
      const isRunning = () => downloads.get(id)?.state === 'progressing'
      if (!isRunning()) return
      const canPause = await steer(id).catch(() => false)
      if (canPause) return isRunning() ? update(id, { canResume: true }) : undefined
    }
  }

  function find(id: string) {
    const download = downloads.get(id)
    if (!download) throw new HostError(404, 'unknown_download', 'This download is no longer listed.')
    return download
  }

  return {
    async serve(started: PageBrowser): Promise<void> {
      browser = started
      started.on('Browser.downloadWillBegin', ({ frameId, guid, url, suggestedFilename }: Begun) => {
        const press = started.pressedAt()
        const isHeld = press === undefined || press === usedPress
        usedPress = press
        const held = [...downloads.values()].filter((each) => each.isHeld && each.state === 'paused')
        if (isHeld && held.length >= MAX_HELD)
          return ignoreFailure(started.send('Browser.cancelDownload', { guid }))
        downloads.set(guid, {
          id: guid,
          pageId: frameId,
          filename: safeFileName(suggestedFilename),
          url,
          mimeType: '',
          state: isHeld ? 'paused' : 'progressing',
          receivedBytes: 0,
          totalBytes: 0,
          startTime: Date.now(),
          canResume: isHeld,
          ...(isHeld && { isHeld }),
        })
        update(guid, {})
        if (!isHeld) ignoreFailure(offerPause(guid))
      })
      started.on('Browser.downloadProgress', follow)
      const unfinished = unfinishedDir()
      await Promise.all([mkdir(unfinished, { recursive: true }), mkdir(folder, { recursive: true })])
      // Downloads that were unfinished when the browser quit can't be continued, so delete their files.
      const left = (await readdir(unfinished)).filter((name) => !isWhole(downloads.get(name)))
      await Promise.all(left.map((name) => rm(join(unfinished, name), { recursive: true, force: true })))
      await this.allow(started)
    },
    /** Enables downloads in a browser profile, by default in the user's. */
    allow: (started: PageBrowser, profileId?: string) =>
      started.send<void>('Browser.setDownloadBehavior', {
        behavior: 'allowAndName',
        browserContextId: profileId,
        downloadPath: unfinishedDir(),
        eventsEnabled: true,
      }),
    list: (): BrowserDownload[] =>
      [...downloads.values()].toSorted((a, b) => b.startTime - a.startTime).map(withoutPath),
    /** Returns the files that a page has offered and the user hasn't accepted yet. */
    heldOf: (pageId: string): BrowserDownload[] =>
      [...downloads.values()].filter((each) => each.isHeld && each.pageId === pageId).map(withoutPath),
    /** Call when the browser has quit: it can't finish its downloads any more. */
    interrupt() {
      for (const download of downloads.values()) {
        const { id, state } = download
        if ((state === 'progressing' || state === 'paused') && !isWhole(download))
          update(id, { state: 'interrupted', canResume: false, endTime: Date.now() })
      }
    },
    isRunning: () =>
      [...downloads.values()].some(
        ({ state, isHeld }) => state === 'progressing' || (state === 'paused' && !isHeld),
      ),
    /** Returns the path of the saved file, to open it or to show its folder. */
    pathOf(id: string): string {
      const { path } = find(id)
      if (!path || !existsSync(path)) {
        throw new HostError(404, 'file_gone', 'The file is no longer where it was saved.')
      }
      return path
    },
    async pause(id: string): Promise<void> {
      if (find(id).state !== 'progressing') return
      if (!(await steer(id, 'pause'))) throw new HostError(409, 'no_pause', "This download can't be paused.")
      if (find(id).state === 'progressing') update(id, { state: 'paused' })
    },
    /** Continues a paused download, or accepts one that waits for the user's consent. */
    async resume(id: string): Promise<void> {
      const { isHeld, state, endTime } = find(id)
      if (!isHeld) {
        if (state === 'paused' && (await steer(id, 'resume'))) update(id, { state: 'progressing' })
        return
      }
      update(id, { isHeld: false, state: 'progressing', canResume: false })
      if (endTime) await keep(id, endTime)
      else ignoreFailure(offerPause(id))
    },
    async cancel(id: string): Promise<void> {
      await drop(id)
      if (find(id).isHeld) update(id, { isHeld: false, state: 'cancelled', canResume: false })
    },
    remove(id: string) {
      const { state } = find(id)
      if (state === 'progressing' || state === 'paused') ignoreFailure(drop(id))
      downloads.delete(id)
      tell({ type: 'download-removed', downloadId: id })
    },
  }
}

/**
 * Whether a download that still needs the user's consent is complete. It can then be accepted even after the
 * browser has quit.
 */
const isWhole = (download: Known | undefined) =>
  download?.isHeld === true && download.state === 'paused' && download.endTime !== undefined

function withoutPath({ path: _path, pageId: _pageId, isHeld: _isHeld, ...download }: Known): BrowserDownload {
  return download
}

const RESERVED = /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i

/** Turns the name that a server suggests into a single file name that is valid on every system. */
export function safeFileName(suggested: string): string {
  let name = (suggested.split(/[/\\]/).at(-1) ?? '')
    // oxlint-disable-next-line no-control-regex -- control characters are among what no name may hold
    .replaceAll(/[\u0000-\u001f<>:"|?*]/g, '_')
    .replace(/[. ]+$/, '')
    .slice(-200)
  // File systems limit the bytes of a name. Cut from the start, because the end says what kind of file it is.
  while (Buffer.byteLength(name) > 200) name = name.replace(/^./su, '')
  name = name.replace(/^[. ]+/, '')
  if (!name) return 'download'
  return RESERVED.test(name) ? `_${name}` : name
}

/**
 * Moves the file into the folder and returns its path. Never overwrites another file, even one that is
 * created at the same moment.
 */
export async function keepDownload(from: string, folder: string, filename: string): Promise<string> {
  const { name, ext } = parse(filename)
  for (let number = 0; ; number += 1) {
    const path = join(folder, number ? `${name} (${number})${ext}` : filename)
    try {
      await writeFile(path, '', { flag: 'wx' })
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') continue
      throw error
    }
    try {
      // Copy if the folder is on another disk. An original that can't be deleted, as when a virus scanner has
      // it open, is deleted at the next start.
      await rename(from, path).catch(() => copyFile(from, path).then(() => ignoreFailure(rm(from))))
      return path
    } catch (error) {
      await rm(path, { force: true })
      throw error
    }
  }
}
