import type { Locator, Page } from 'playwright-core'

/** The button of a picker, whose name goes on with its value: "Model: Quick". */
export const picker = (within: Page | Locator, name: string) =>
  within.getByRole('button', { name: new RegExp(`^${name}(:|$)`) })
