import { join } from 'node:path'
import { openStore } from '../../host/store/openStore.ts'
import { seedWorkingDays } from '../../host/testing/seedActivity.ts'
import type { AppWindow } from '../harness/appWindow.ts'
import type { Place } from '../world/place.ts'

/**
 * Returns a function for `prepare` that adds the history of a user who has worked with agents for this many
 * days, with some days off.
 */
export function workedFor(days: number, promptsPerDay = 12): (place: Pick<Place, 'dataDir'>) => void {
  return ({ dataDir }) => {
    const store = openStore(join(dataDir, 'quorvane.sqlite'))
    // Delete the activity of the threads in the test data, which would count as one more day.
    store.prepare('DELETE FROM usage_events').run()
    seedWorkingDays(store, days, promptsPerDay)
    store.close()
  }
}

export async function openProfile({ page, press, windowKind }: AppWindow): Promise<void> {
  await page.keyboard.press('Control+,')
  if (windowKind === 'phone') {
    await press(page.getByText('Settings of the paired machine'))
    await press(page.getByText('Your activity'))
  } else await press(page.getByRole('button', { name: 'Profile' }).first())
  await page.getByText('Insights', { exact: true }).waitFor()
}

export async function showCosts(app: AppWindow): Promise<void> {
  await openProfile(app)
  await app.press(app.page.getByRole('tab', { name: 'Costs' }))
  await app.page.getByRole('tabpanel').getByRole('heading', { name: 'Usage' }).waitFor()
}
