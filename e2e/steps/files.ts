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
