import type { Locator, Page } from 'playwright-core'

/** The button of a picker. Its name also contains the current value, as in "Model: Quick". */
export const picker = (within: Page | Locator, name: string) =>
  within.getByRole('button', { name: new RegExp(`^${name}(:|$)`) })
