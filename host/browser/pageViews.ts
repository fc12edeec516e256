import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import type { PageViewNews, PageViewSize } from '../../renderer/contracts/shell/pageView.ts'
import type { PageSize } from '../../renderer/contracts/wire/frames.ts'
import type { LivePage } from './livePage.ts'
import type { PictureViewer } from './pageStream.ts'

/** The area of a desktop window that shows a page. */
export type PageView = PageViewSize & {
  isBusy(): boolean
  tell(news: PageViewNews): void
}
type ShownView = PageView & { viewer: PictureViewer; tabId?: string }

type NewsFor = PageViewNews extends infer News ? (News extends unknown ? Omit<News, 'viewId'> : never) : never

/**
 * Tracks which tab each view (an area in a desktop window) shows, and passes messages of the tab's page on to
 * its views.
 */
export function createPageViews(pages: {
  /** Returns the tab's page, resized to `size`. Starts the page if it isn't running. */
  open(tabId: string, size: PageSize): Promise<LivePage>
  opened(tabId: string): Promise<LivePage> | undefined
}) {
  const views = new Map<number, ShownView>()
  /**
   * The tab of each view, which is an area in a desktop window. A view may get its tab before it is shown.
   */
  const attachments = new Map<number, string>()

  const viewsOf = (tabId: string) => [...views.values()].filter((view) => view.tabId === tabId)

  function tell(tabId: string, news: NewsFor) {
    for (const view of viewsOf(tabId)) view.tell({ ...news, viewId: view.viewId } as PageViewNews)
  }

  async function look(view: ShownView) {
    const { tabId, viewer, width, height, pixelRatio, appearance } = view
    if (!tabId) return
    const page = await pages.open(tabId, { width, height, pixelRatio, appearance })
    // Send the page's open dialog, if any: the page may have opened it before this view existed, and the view
    // may still show the dialog of another page.
    tell(tabId, { kind: 'question', question: page.question() })
    // The view may have switched to another tab while this page was starting.
    if (view.tabId === tabId && views.get(view.viewId) === view) page.stream.add(viewer)
  }

  function lookAway({ tabId, viewer }: ShownView) {
    const page = tabId && pages.opened(tabId)
    if (page) ignoreFailure(page.then(({ stream }) => stream.remove(viewer)))
  }

  return {
    tell,
    viewersOf: (tabId: string) => viewsOf(tabId).map(({ viewer }) => viewer),
    tabOf: (viewId: number) => views.get(viewId)?.tabId,
    /** Call when pages were lost, as in a crash of the browser. Restarts those that are on screen. */
    lookAnew() {
      for (const view of views.values()) ignoreFailure(look(view))
    },

    /** Shows or resizes a view, which is an area for a web page. It stays empty until it is given a tab. */
    show(view: PageView): Promise<void> {
      const { viewId, width, height, pixelRatio, appearance } = view
      const known = views.get(viewId)
      if (known) {
        Object.assign(known, { width, height, pixelRatio, appearance })
        return look(known)
      }
      const shown: ShownView = {
        ...view,
        viewer: {
          isBusy: view.isBusy,
          take({ data, metadata }) {
            if (!shown.tabId) return
            const image = new Uint8Array(Buffer.from(data, 'base64'))
            view.tell({ kind: 'picture', viewId, tabId: shown.tabId, image, metadata })
          },
        },
      }
      const waiting = attachments.get(viewId)
      if (waiting) shown.tabId = waiting
      views.set(viewId, shown)
      return look(shown)
    },
    hide(viewId: number) {
      const view = views.get(viewId)
      views.delete(viewId)
      attachments.delete(viewId)
      if (view) lookAway(view)
    },
    async attach(viewId: number, tabId: string) {
      attachments.set(viewId, tabId)
      const view = views.get(viewId)
      if (!view || view.tabId === tabId) return
      lookAway(view)
      view.tabId = tabId
      await look(view)
    },
  }
}
