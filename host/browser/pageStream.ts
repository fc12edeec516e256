import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import type { BrowserFrameMetadata } from '../../renderer/contracts/wire/frames.ts'
import type { PageTarget } from './pageBrowser.ts'

/** `data` is a JPEG image in base64. */
export type PagePicture = { data: string; metadata: BrowserFrameMetadata }

export type PictureViewer = {
  /**
   * Whether the viewer can't take a picture yet, for instance because its connection is still sending other
   * data.
   */
  isBusy(): boolean
  take(picture: PagePicture): void
}

type ScreencastFrame = PagePicture & { sessionId: number }

const LOOK_AGAIN_MS = 10

export type PageStream = {
  /**
   * Pixels of the picture for each pixel of the page at a zoom of 100 %. Viewers get all sizes in the latter.
   */
  density: number
  add(viewer: PictureViewer): void
  remove(viewer: PictureViewer): void
  /** Requests a new picture, which the browser otherwise only sends once the page changes. */
  drawAnew(): void
  /**
   * Runs `work` while viewers get no pictures: capturing a part of the page shrinks all of it for a moment.
   */
  pauseFor<Result>(work: () => Promise<Result>): Promise<Result>
}

/**
 * Sends pictures of a page for as long as it has viewers. Pictures never delay the events of threads: the
 * browser draws at most two that aren't acknowledged, and they are only acknowledged when a viewer can take
 * more.
 */
export function streamPage(page: PageTarget): PageStream {
  const viewers = new Set<PictureViewer>()
  let behind = new Set<PictureViewer>()
  let newest: PagePicture | undefined
  /**
   * The ids of the pictures that still have to be acknowledged. With two of them, the browser sends no more.
   */
  let unacknowledged: number[] = []
  let timer: NodeJS.Timeout | undefined
  let drawing: Promise<unknown> = Promise.resolve()

  /**
   * Stops the pictures, runs `work`, and starts them again if the page still has viewers. Each call waits for
   * the previous one. Otherwise, a slow start could finish after the last viewer has left, and undo the stop.
   */
  function draw<Result>(work: () => Promise<Result>): Promise<Result> {
    const done = drawing.then(() => page.send('Page.stopScreencast')).then(work)
    drawing = done
      .catch(() => undefined)
      .then(async () => {
        if (viewers.size === 0) return
        // The browser draws only the page in front of each window, and a page that another one opened shares
        // that one's window.
        await page.send('Page.bringToFront')
        await page.send('Page.startScreencast', { format: 'jpeg', quality: 80 })
      })
      .catch(() => undefined)
    return done
  }
  const drawAnew = () => ignoreFailure(draw(async () => {}))

  function deliver() {
    timer = undefined
    if (!newest) return
    for (const viewer of behind) {
      if (viewer.isBusy()) continue
      behind.delete(viewer)
      viewer.take(newest)
    }
    if (behind.size < Math.max(1, viewers.size)) {
      for (const sessionId of unacknowledged)
        ignoreFailure(page.send('Page.screencastFrameAck', { sessionId }))
      unacknowledged = []
    }
    if (behind.size > 0) timer = setTimeout(deliver, LOOK_AGAIN_MS)
  }

  page.on('Page.screencastFrame', ({ data, metadata, sessionId }: ScreencastFrame) => {
    const { deviceWidth, deviceHeight, pageScaleFactor, offsetTop, scrollOffsetX, scrollOffsetY } = metadata
    const size = { deviceWidth: deviceWidth / stream.density, deviceHeight: deviceHeight / stream.density }
    newest = { data, metadata: { ...size, pageScaleFactor, offsetTop, scrollOffsetX, scrollOffsetY } }
    unacknowledged.push(sessionId)
    behind = new Set(viewers)
    clearTimeout(timer)
    deliver()
  })

  const stream: PageStream = {
    density: 1,
    add(viewer) {
      viewers.add(viewer)
      // A page that doesn't change sends no further picture by itself, so request one for the first viewer.
      if (viewers.size === 1) return drawAnew()
      behind.add(viewer)
      clearTimeout(timer)
      deliver()
    },
    remove(viewer) {
      behind.delete(viewer)
      if (!viewers.delete(viewer) || viewers.size > 0) return
      newest = undefined
      unacknowledged = []
      clearTimeout(timer)
      drawAnew()
    },
    drawAnew,
    pauseFor: draw,
  }
  return stream
}
