import type { Locator } from 'playwright-core'
import type { AppWindow } from '../harness/appWindow.ts'

type Options = Parameters<Locator['hover']>[0]

/** Hovers over `place` until `shown` appears. A list or diff that is still loading may move `place` away. */
export const hoverUntil = (place: Locator, shown: Locator, options?: Options): Promise<void> =>
  repeatUntil((patience) => place.hover({ ...options, ...patience }), shown)

/**
 * Clicks `button`, which is only shown while the pointer is over `place`. Hovers again if a redraw moves `place` away or
 * hides `button` before the click.
 */
export async function hoverAndClick(place: Locator, button: Locator, options?: Options): Promise<void> {
  await hoverUntil(place, button, options)
  await button.click({ timeout: 2000 }).catch(async () => {
    await hoverUntil(place, button, options)
    await button.click()
  })
}

/** Presses `place` until `shown` appears. Taps on a phone or tablet, clicks elsewhere. */
export const pressUntil = (
  { press }: Pick<AppWindow, 'press'>,
  place: Locator,
  shown: Locator,
): Promise<void> => repeatUntil((patience) => press(place, patience), shown)

/** Calls `point` until `shown` appears, and gives it a second to do so after each call. */
export async function repeatUntil(
  point: (patience?: { timeout: number }) => Promise<void>,
  shown: Locator,
): Promise<void> {
  const appears = () =>
    shown.waitFor({ timeout: 1000 }).then(
      () => true,
      () => false,
    )
  await point()
  for (let attempt = 1; attempt <= 20; attempt += 1) {
    if (await appears()) return
    await point({ timeout: 1000 }).catch(() => undefined)
  }
  await shown.waitFor()
}
