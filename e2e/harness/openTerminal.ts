import type { AppWindow } from './appWindow.ts'

/** Disables the terminal's GPU renderer, because text that it draws can't be read back. */
const WITHOUT_GPU = `{
  const { getContext } = HTMLCanvasElement.prototype
  HTMLCanvasElement.prototype.getContext = function (kind, ...rest) {
    return kind === 'webgl2' ? null : getContext.call(this, kind, ...rest)
  }
}`

/** Opens the terminal of the bakery project in a wide window. */
export async function openTerminal(app: Pick<AppWindow, 'page' | 'openDraft'>) {
  const terminal = await watchTerminalScreen(app)
  await app.openDraft('bakery')
  await app.page.getByRole('textbox', { name: 'Message', exact: true }).waitFor()
  await app.page.keyboard.press('Control+`')
  await app.page.locator('[data-terminal-id]').waitFor()
  return terminal
}

/**
 * Returns functions that read the first visible terminal and type into it. Call this before the terminal
 * appears, because it disables the GPU renderer, whose text can't be read back.
 */
export async function watchTerminalScreen({ page }: Pick<AppWindow, 'page'>) {
  await page.addInitScript(WITHOUT_GPU)
  await page.evaluate(WITHOUT_GPU)
  const pane = page.locator('[data-terminal-id]').filter({ visible: true }).first()
  return {
    screen: async () =>
      (await pane.locator('.xterm-rows > div').allTextContents())
        .map((row) => row.replaceAll('\u00a0', ' ').trimEnd())
        .join('\n'),
    async run(command: string) {
      await pane.click({ position: { x: 250, y: 4 } })
      await page.keyboard.type(`${command}\n`)
    },
  }
}
