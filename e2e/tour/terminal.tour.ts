/*
 * Shows the terminal split in two, with twenty tabs and with the phone's extra keys. The stops for
 * larger windows begin with `openTerminal`, and the phone stop goes through a thread's actions.
 * Since a shell starts at its own pace, the stops wait for text on the screen or for new tabs
 * before they go on.
 */
import { openTerminal, watchTerminalScreen } from '../harness/openTerminal.ts'
import type { TourStops } from '../harness/walkStop.ts'

export const stops: TourStops = {
  split: {
    on: ['browser', 'desktop'],
    async reach(app) {
      const { page } = app
      const { run } = await openTerminal(app)
      // Without `--no-pager`, git could open a pager that waits for a key and keeps the shell
      // busy.
      await run('git --no-pager log --oneline --color')
      await app.openContextMenu(
        page.getByRole('group', { name: 'Terminal tabs' }).getByRole('button').first(),
      )
      await app.press(page.getByRole('menuitem', { name: 'Split the terminal' }))
      // `nth(1)` is the second screen, which exists only after the split. Any visible character
      // there shows that its shell has started.
      await page.locator('.xterm-rows').nth(1).getByText(/\S/).first().waitFor()
    },
  },
  'twenty-tabs': {
    on: ['browser', 'desktop'],
    async reach(app) {
      await openTerminal(app)
      const tabs = app.page.getByRole('group', { name: 'Terminal tabs' })
      const closeButtons = tabs.getByRole('button', { name: /^Close / })
      // Starts from the tabs that are already open. With one open, `count` is 1, so the loop adds
      // a tab and waits for the button with index 1, the second. It ends at 20.
      for (let count = await closeButtons.count(); count < 20; count += 1) {
        await app.press(app.page.getByRole('button', { name: 'New terminal' }))
        // 'attached' is enough, because a close button can be in the page without being visible.
        await closeButtons.nth(count).waitFor({ state: 'attached' })
      }
    },
  },
  'on-a-phone': {
    on: ['phone'],
    async reach(app) {
      const { page, press, world } = app
      await watchTerminalScreen(app)
      await app.openThread(world.threads.finished)
      await press(page.getByRole('button', { name: 'Thread actions' }))
      await press(page.getByRole('button', { name: 'Project terminal' }))
      await page.locator('.xterm-rows').getByText(/\S/).first().waitFor()
      await press(page.getByRole('button', { name: 'Control' }))
      await press(page.getByRole('button', { name: 'C', exact: true }))
      await page.getByText('^C').waitFor()
      // Control is pressed again for the second key. The wait below then needs a second `^C`, as
      // the first one is still on the screen.
      await press(page.getByRole('button', { name: 'Control' }))
      // Phone keyboards insert text without pressing keys.
      await page.keyboard.insertText('c')
      await page.getByText('^C').nth(1).waitFor()
    },
  },
}
