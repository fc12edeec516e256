import type { AppWindow } from '../harness/appWindow.ts'

export const settingRow = ({ page }: AppWindow, anchor: string) =>
  page.locator(`[data-settings-anchor="${anchor}"]`)

/** Opens the palette on its list of all settings. */
export async function listSettings({ page, press }: AppWindow) {
  await page.keyboard.press('Control+K')
  const palette = page.getByRole('dialog', { name: 'Search' })
  await press(palette.getByRole('button', { name: 'Settings', exact: true }))
  await palette.getByRole('option', { name: /^Language General/ }).waitFor()
  return palette.getByRole('option')
}

/** Opens a setting through the palette, which exists in every layout, and waits for the setting's row. */
export async function goToSetting(app: AppWindow, title: string, anchor: string): Promise<void> {
  await app.press(
    (await listSettings(app)).filter({ has: app.page.getByText(title, { exact: true }) }).first(),
  )
  await settingRow(app, anchor).waitFor()
}

export async function chooseSetting(app: AppWindow, anchor: string, option: string): Promise<void> {
  const { page, press, windowKind } = app
  await press(settingRow(app, anchor).getByRole('button').first())
  await press(
    windowKind === 'phone'
      ? page.getByRole('dialog').getByText(option, { exact: true })
      : page.getByRole('option', { name: option, exact: true }),
  )
}
