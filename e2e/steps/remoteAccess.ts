import decodeQr from 'qr/decode.js'
import type { AppWindow } from '../harness/appWindow.ts'
import type { App } from '../harness/withApp.ts'

/** Opens the settings page with this name. */
export async function openSettingsPage({ page, press }: Pick<App, 'page' | 'press'>, name: string) {
  await press(page.getByRole('button', { name: 'Settings', exact: true }).first())
  // Leave out the view behind the settings, which has buttons with the same names.
  const inReach = page.locator(':not([inert] *, [data-covered] *)')
  await press(page.getByRole('button', { name, exact: true }).and(inReach).filter({ hasText: name }))
  await page.getByRole('heading', { name, exact: true }).waitFor()
}

/** Turns remote access on, and gives the host a public address that isn't loopback. */
export async function letDevicesIn(app: Pick<App, 'page' | 'press'>): Promise<void> {
  const { page, press } = app
  await openSettingsPage(app, 'Remote access')
  await press(page.locator('.settings-page__header [data-slot=switch-control]'))
  await page.getByRole('img', { name: 'Pairing code' }).waitFor()
  const [, port] = /:(\d+)$/.exec(await page.getByText(/^https:\/\/[\d.]+:\d+$/).innerText()) ?? []
  await page.getByRole('textbox', { name: 'Public address' }).fill(`https://lan.test:${port}`)
  await page.keyboard.press('Enter')
  await press(page.getByRole('tab', { name: 'Public address' }))
}

/** Reads the pairing code from the page, as a phone's camera would. */
export async function scanPairingCode({ page }: Pick<App, 'page'>): Promise<string> {
  const image = page.getByRole('img', { name: 'Pairing code' })
  await image.waitFor()
  const { width, height, data } = await image.evaluate(async (element) => {
    await (element as HTMLImageElement).decode()
    const { naturalWidth: size } = element as HTMLImageElement
    const canvas = new OffscreenCanvas(size, size)
    const context = canvas.getContext('2d')!
    context.drawImage(element as HTMLImageElement, 0, 0)
    return { width: size, height: size, data: [...context.getImageData(0, 0, size, size).data] }
  })
  return decodeQr({ width, height, data: Uint8Array.from(data) })
}

/** Opens the list of paired hosts. It is in the settings, or on a phone in the menu of the home page. */
export async function openHosts(app: AppWindow): Promise<void> {
  const { page, press, windowKind } = app
  if (windowKind !== 'phone') return openSettingsPage(app, 'Hosts')
  await press(page.getByRole('button', { name: 'More', exact: true }))
  await press(page.getByRole('dialog').getByRole('button', { name: 'Hosts' }))
  await page.getByRole('button', { name: 'Pair a host' }).waitFor()
}
