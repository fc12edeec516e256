import type { App } from '../harness/withApp.ts'

/** Opens the devices in the side panel of the finished thread. */
export async function openDevices({ page, press, openThread, world }: App): Promise<void> {
  await openThread(world.threads.finished)
  await press(page.getByRole('button', { name: 'Show browser' }))
  await press(page.getByRole('button', { name: 'Devices', exact: true }))
}

/** Starts to use a device, and waits for its live picture. */
export async function takeDevice({ page, press }: App, name: string): Promise<void> {
  await press(page.getByRole('button', { name: `Actions for ${name}` }))
  await press(page.getByRole('menuitem', { name: 'View and control' }))
  await page.locator('[data-status=live]').waitFor()
}
