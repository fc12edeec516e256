import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { openTerminal } from './harness/openTerminal.ts'

journey(
  'keeps a shell exact through a flood and a reload, until it ends',
  { on: ['desktop', 'browser'] },
  async (app) => {
    const { page } = app
    const { screen, run } = await openTerminal(app)
    await run('KEPT=$((6 * 7)); echo "in $(basename $PWD) 日本語"')
    await expect.poll(screen).toContain('in bakery 日本語')

    await run('seq 1 200000')
    await expect.poll(screen).toMatch(/199999\n200000\n/)

    await app.reload()
    await expect.poll(screen).toMatch(/199999\n200000\n/)
    await run('echo kept $KEPT')
    await expect.poll(screen).toContain('kept 42')

    await page.keyboard.press('Control+f')
    await page.getByRole('textbox', { name: 'Find in the terminal' }).fill('19999')
    await page
      .getByRole('search')
      .getByText(/ of 1\d/)
      .waitFor()
    await page.keyboard.press('Escape')

    await app.openContextMenu(page.getByRole('group', { name: 'Terminal tabs' }).getByRole('button').first())
    await app.press(page.getByRole('menuitem', { name: 'Split the terminal' }))
    await page.getByRole('separator', { name: 'Resize the split terminal' }).waitFor()
    await run('exit')
    await page.getByRole('separator', { name: 'Resize the split terminal' }).waitFor({ state: 'detached' })
    await run('echo "other ${KEPT:-shell}"')
    await expect.poll(screen).toContain('other shell')
    await run('exit')
    await page.locator('[data-terminal-id]').waitFor({ state: 'detached' })
  },
)
