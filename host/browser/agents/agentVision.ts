import { setTimeout as wait } from 'node:timers/promises'
import { ignoreFailure } from '../../../renderer/contracts/helpers/ignoreFailure.ts'
import type { BrowserTab } from '../../../renderer/contracts/records/hosts/browser.ts'
import type { AgentVisionSnapshot } from '../../../renderer/contracts/records/threads/agentVision.ts'
import type { HostSocket } from '../../hostModule.ts'
import { capturePicture } from '../capturePicture.ts'
import type { LivePage } from '../livePage.ts'
import type { PictureViewer } from '../pageStream.ts'

type Deed = { toolName: string; status: 'running' | 'done' | 'error'; tabId?: string | undefined }

type Watch = {
  threadId: string
  tell(): void
  /**
   * Whether the socket is still sending other data. Pictures wait then, because events of threads are more
   * urgent.
   */
  isBusy(): boolean
  isOver?: true
  page?: LivePage
  stop?: () => void
  image?: string
}

/**
 * The minimum time between two pictures. An animated page would otherwise flood the socket with thumbnails.
 */
const PAUSE_MS = 150
/**
 * How long to wait for a picture. Browsers can't capture a page between two documents, or while it shows a
 * dialog.
 */
const CAPTURE_LIMIT_MS = 2000

const toAddress = (base64: string) => `data:image/jpeg;base64,${base64}`

/** Remembers what each thread's agent last did in the browser, and on which page. */
export function createAgentVision(tabs: {
  find(tabId: string): BrowserTab | undefined
  page(tabId: string): Promise<LivePage>
}) {
  const deeds = new Map<string, Deed>()
  const watches = new Map<HostSocket, Map<string, Watch>>()

  const all = () => [...watches.values()].flatMap((own) => [...own.values()])

  function look(threadId: string): AgentVisionSnapshot | undefined {
    const deed = deeds.get(threadId)
    // There is nothing to show if the agent hasn't used a tab yet, or if the tab was closed.
    if (!deed?.tabId || !tabs.find(deed.tabId)) return undefined
    return { source: 'browser', toolName: deed.toolName, status: deed.status, streamVersion: 1 }
  }

  async function follow(watch: Watch) {
    const tabId = deeds.get(watch.threadId)?.tabId
    if (!tabId || !tabs.find(tabId)) return
    // After a crash, the tab has a new page, which must be watched instead.
    const page = await tabs.page(tabId)
    if (watch.page === page || watch.isOver) return
    watch.stop?.()
    watch.page = page
    let lastAt = 0
    const viewer: PictureViewer = {
      isBusy: () => Date.now() - lastAt < PAUSE_MS || watch.isBusy(),
      take({ data }) {
        lastAt = Date.now()
        watch.image = toAddress(data)
        watch.tell()
      },
    }
    page.stream.add(viewer)
    watch.stop = () => page.stream.remove(viewer)
  }

  function unwatch(socket: HostSocket, watchId: string) {
    const watch = watches.get(socket)?.get(watchId)
    watches.get(socket)?.delete(watchId)
    if (!watch) return
    watch.isOver = true
    watch.stop?.()
  }

  return {
    note(threadId: string, deed: Deed) {
      deeds.set(threadId, deed)
      for (const watch of all()) {
        if (watch.threadId !== threadId) continue
        watch.tell()
        ignoreFailure(follow(watch))
      }
    },
    forget: (threadId: string) => void deeds.delete(threadId),

    /**
     * Returns undefined if the thread's agent hasn't used the browser yet, or if the tab that it used was
     * closed.
     */
    async read(threadId: string, withImage: boolean): Promise<AgentVisionSnapshot | undefined> {
      const seen = look(threadId)
      if (!seen || !withImage) return seen
      const capture = tabs
        .page(deeds.get(threadId)!.tabId!)
        .then(({ target }) => capturePicture(target, { format: 'jpeg', quality: 70 }))
      const limit = wait(CAPTURE_LIMIT_MS, undefined, { ref: false })
      const picture = await Promise.race([capture, limit]).catch(() => undefined)
      return picture ? { ...seen, image: toAddress(picture.toString('base64')) } : seen
    },
    watch(socket: HostSocket, threadId: string, watchId: string) {
      unwatch(socket, watchId)
      const watch: Watch = {
        threadId,
        isBusy: () => socket.waitingBytes > 0,
        tell() {
          const { image } = watch
          const seen = look(threadId)
          if (seen) socket.send({ type: 'agent-vision-frame', watchId, ...seen, ...(image && { image }) })
        },
      }
      const own = watches.get(socket) ?? new Map<string, Watch>()
      watches.set(socket, own.set(watchId, watch))
      ignoreFailure(follow(watch))
    },
    unwatch,
    socketClosed(socket: HostSocket) {
      for (const watchId of watches.get(socket)?.keys() ?? []) unwatch(socket, watchId)
      watches.delete(socket)
    },
  }
}
