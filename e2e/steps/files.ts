import type { AppWindow } from '../harness/appWindow.ts'

/** Opens one of the side panel's tools for the visible thread. */
export async function openThreadTool({ page, press }: AppWindow, name: string): Promise<void> {
  await press(page.getByRole('button', { name: 'Thread tools' }))
  await press(page.getByRole('menuitem', { name, exact: true }))
}

export const treeRow = ({ page }: AppWindow, name: string) =>
  page.getByRole('treeitem', { name, exact: true })

/** Opens a file in the tree, along with the folders above it that are still closed. */
export async function openFromTree(app: AppWindow, path: string): Promise<void> {
  for (const name of path.split('/')) {
    if ((await treeRow(app, name).getAttribute('aria-expanded')) !== 'true')
      await app.press(treeRow(app, name))
  }
}

export const editorText = ({ page }: AppWindow) => page.locator('.monaco-editor .view-lines').first()

/**
 * Calls `open`, and chooses this file in the dialog that it opens. Playwright's own function would only pass on
 * the file's content, but desktop windows also get its path.
 */
export async function chooseFile({ page }: AppWindow, path: string, open: () => Promise<unknown>) {
  const session = await page.context().newCDPSession(page)
  await session.send('Page.enable')
  await session.send('Page.setInterceptFileChooserDialog', { enabled: true })
  const chooser = new Promise<{ backendNodeId?: number }>((resolve) =>
    session.once('Page.fileChooserOpened', resolve),
  )
  await open()
  await session.send('DOM.setFileInputFiles', { files: [path], ...(await chooser) })
  await session.detach()
}
