import {
  type PageAnswer,
  PageAnswerSchema,
  type PageInput,
  PageInputSchema,
  type PageViewSize,
  PageViewSizeSchema,
} from '../../renderer/contracts/shell/pageView.ts'
import { READ_SELECTION } from '../../host/browser/pageClipboard.ts'
import { sendPageInput } from '../../host/browser/pageInput.ts'
import type { Shell } from '../shell.ts'
import type { Link } from './serveLink.ts'

type Call = { shell: Shell; link: Link }

/**
 * The desktop shell sends web pages to a window as pictures. While more than this is waiting to be sent, no
 * further picture follows.
 */
const BUSY_BYTES = 64 * 1024

const viewsOfLink = new WeakMap<Link, Set<number>>()

/** Shows web pages in windows: sends their pictures, and receives the user's input. */
export const pageFunctions = {
  async showPage(size: PageViewSize, { shell, link }: Call): Promise<void> {
    const view = PageViewSizeSchema.parse(size)
    const { browser } = shell.host.context
    if (!viewsOfLink.has(link)) {
      viewsOfLink.set(link, new Set())
      // A window that reloads can't ask to hide its web pages, so hide them when its connection closes.
      void link.closed.then(() => {
        for (const viewId of viewsOfLink.get(link) ?? []) browser.views.hide(viewId)
      })
    }
    viewsOfLink.get(link)!.add(view.viewId)
    await browser.views.show({
      ...view,
      isBusy: () => link.waitingBytes() > BUSY_BYTES,
      tell: (news) => link.send('onPageView', news),
    })
  },
  hidePage(viewId: number, { shell, link }: Call): void {
    viewsOfLink.get(link)?.delete(viewId)
    shell.host.context.browser.views.hide(viewId)
  },
  async sendPageInput(
    { viewId, input }: { viewId: number; input: PageInput },
    { shell }: Call,
  ): Promise<void> {
    const page = await shell.host.context.browser.pageOfView(viewId)
    await sendPageInput(page, PageInputSchema.parse(input), process.platform === 'darwin')
  },
  async answerPage(answer: PageAnswer, { shell }: Call): Promise<void> {
    const { viewId, ...given } = PageAnswerSchema.parse(answer)
    const page = await shell.host.context.browser.pageOfView(viewId)
    page.answer(given)
  },
  /** Returns the text that is selected in the web page, so that the window can copy it. */
  async readPageSelection(viewId: number, { shell }: Call): Promise<string> {
    const page = await shell.host.context.browser.pageOfView(viewId)
    return page.call(READ_SELECTION)
  },
}
