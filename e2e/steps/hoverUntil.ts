import type { Locator } from 'playwright-core'

type Options = Parameters<Locator['hover']>[0]

/** Points at a place until that shows what it hides. While a list or a diff still loads, it moves from under the pointer. */
export async function hoverUntil(place: Locator, shown: Locator, options?: Options): Promise<void> {
  const appears = () =>
    shown.waitFor({ timeout: 1000 }).then(
      () => true,
      () => false,
    )
  await place.hover(options)
  for (let attempt = 1; attempt <= 20; attempt += 1) {
    if (await appears()) return
    await place.hover({ ...options, timeout: 1000 }).catch(() => undefined)
  }
  await shown.waitFor()
}
