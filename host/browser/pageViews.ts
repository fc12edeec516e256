import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import type { PageViewNews, PageViewSize } from '../../renderer/contracts/shell/pageView.ts'
import type { PageSize } from '../../renderer/contracts/wire/frames.ts'
import type { LivePage } from './livePage.ts'
import type { PictureViewer } from './pageStream.ts'

/** A desktop window's place for a page. */
export type PageView = PageViewSize & {
  isBusy(): boolean
  tell(news: PageViewNews): void
}
type ShownView = PageView & { viewer: PictureViewer; tabId?: string }

type NewsFor = PageViewNews extends infer News ? (News extends unknown ? Omit<News, 'viewId'> : never) : never

/** Which tab each view shows, and who is told what its page says. */
export function createPageViews(pages: {
  /** Started if need be, and as large as the view. */
  open(tabId: string, size: PageSize): Promise<LivePage>
  opened(tabId: string): Promise<LivePage> | undefined
}) {
  const views = new Map<number, ShownView>()
  /** A view and its tab may be named in either order. */
  const attachments = new Map<number, string>()

  const viewsOf = (tabId: string) => [...views.values()].filter((view) => view.tabId === tabId)

  function tell(tabId: string, news: NewsFor) {
    for (const view of viewsOf(tabId)) view.tell({ ...news, viewId: view.viewId } as PageViewNews)
  }

  async function look(view: ShownView) {
    const { tabId, viewer, width, height, pixelRatio, appearance } = view
    if (!tabId) return
    const page = await pages.open(tabId, { width, height, pixelRatio, appearance })
    // Asked before this view was there. Or the view still shows what a page asked that has gone.
    tell(tabId, { kind: 'question', question: page.question() })
    // It may have gone elsewhere since.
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
    /** Their pages were lost. */
    lookAnew() {
      for (const view of views.values()) ignoreFailure(look(view))
    },

    /** Shows or resizes a view. It stays empty until it is given a tab. */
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
