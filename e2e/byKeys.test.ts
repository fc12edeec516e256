import { expect } from 'vitest'
import { journey } from './harness/journey.ts'

journey(
  'the app can be used with the keyboard and a screen reader',
  { on: ['browser'] },
  async ({ page, world }) => {
    const { keyboard } = page
    const focused = () => page.locator(':focus')
    const said = (text: string) =>
      page.locator('[data-live-announcer]').getByText(text).waitFor({ state: 'attached' })
    const { finished, inWorktree } = world.threads

    // Move through the list of threads by keys, and open one. Screen readers must be told its title.
    await page.locator('.sidebar-row__label', { hasText: inWorktree.title }).first().focus()
    await keyboard.press('Tab')
    await keyboard.press('Shift+Tab')
    await keyboard.press('ArrowUp')
    await expect.poll(() => focused().innerText()).toBe(finished.title)
    await Promise.all([said(finished.title), keyboard.press('Space')])
    await expect.poll(() => page.title()).toContain(finished.title)
    await page.getByRole('heading', { name: 'You', exact: true }).first().waitFor({ state: 'attached' })
    await page.getByRole('heading', { name: 'Practice agent' }).first().waitFor({ state: 'attached' })

    // After the user has typed into the composer, Shift+Tab turns the plan mode on and off. If the user has
    // only reached the composer with Tab, Shift+Tab moves the focus back.
    await focused()
      .and(page.getByRole('textbox', { name: 'Message', exact: true }))
      .waitFor()
    await keyboard.type('Bake')
    await Promise.all([said('Plan: On'), keyboard.press('Shift+Tab')])
    await Promise.all([said('Plan: Off'), keyboard.press('Shift+Tab')])

    // Ctrl+P shows the files. It must not change what the agent may do.
    const permissions = page.getByRole('button', { name: 'Full access' })
    await permissions.waitFor()
    await keyboard.press('Control+P')
    await focused()
      .and(page.getByRole('searchbox', { name: 'Search files' }))
      .waitFor()
    await permissions.waitFor()
    await page.getByRole('textbox', { name: 'Message', exact: true }).focus()

    await keyboard.press('Tab')
    await keyboard.press('Shift+Tab')
    await focused()
      .and(page.getByRole('textbox', { name: 'Message', exact: true }))
      .waitFor()
    await keyboard.press('Shift+Tab')
    await expect.poll(() => focused().getAttribute('role')).not.toBe('textbox')

    await keyboard.press('Control+Shift+G')
    await page.locator('[data-quorvane-panel] :focus').waitFor()

    // Screen readers must be able to read the terminal's output.
    await keyboard.press('Control+Backquote')
    await focused()
      .and(page.getByRole('textbox', { name: 'Terminal input' }))
      .waitFor()
    await keyboard.type('echo flour-$((6*7))\n')
    await page.locator('.xterm-accessibility').getByText('flour-42').first().waitFor({ state: 'attached' })

    // Pages in a narrow or strongly zoomed window get the focus when they open, and Escape closes them.
    await page.setViewportSize({ width: 640, height: 400 })
    await keyboard.press('Control+Comma')
    await focused()
      .and(page.getByRole('button', { name: 'Back: Settings' }))
      .waitFor()
    await keyboard.press('Tab')
    await keyboard.press('Enter')
    await focused()
      .and(page.getByRole('button', { name: 'Back: General' }))
      .waitFor()
    await keyboard.press('Escape')
    await keyboard.press('Escape')
    await page.getByText('Settings', { exact: true }).waitFor({ state: 'detached' })
  },
)
