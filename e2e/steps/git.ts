import type { App } from '../harness/withApp.ts'
import { openThreadTool } from './files.ts'
import { hoverAndClick } from './hoverUntil.ts'

/** Opens the review of a thread's folder. It appears beside the thread, or as a page on a phone. */
export async function openReview(app: App, thread = app.world.threads.finished): Promise<void> {
  await app.openThread(thread)
  if (app.windowKind === 'phone')
    await app.press(app.page.getByRole('button', { name: /^Review changes(?! of)/ }))
  else await openThreadTool(app, 'Changes')
  await app.page.locator('.quorvane-git-review-panel').waitFor()
}

export async function openFullReview({ page, press }: App): Promise<void> {
  await press(page.getByRole('button', { name: 'Open in full window' }))
  await page.getByRole('region', { name: 'All diffs' }).waitFor()
}

type Section = 'Conflicts' | 'Staged' | 'Changes'

export const fileRow = ({ page }: App, section: Section, path: string) =>
  page
    .getByRole('region', { name: section, exact: true })
    .getByRole('group', { name: path, exact: true })
    .last()

/**
 * Presses one of a file's actions in the review: a button that appears on hover, or on touch devices an entry
 * in the sheet that a long press opens.
 */
export async function actOnFile(app: App, section: Section, path: string, action: string): Promise<void> {
  const row = fileRow(app, section, path)
  const place = app.byFinger ? app.page.getByRole('dialog') : row
  const button = place.getByRole('button', { name: action, exact: true })
  if (!app.byFinger) return hoverAndClick(row, button)
  await app.openContextMenu(row)
  await app.press(button)
  // Wait until the sheet with this button has closed, because it would catch the next touch.
  await button.waitFor({ state: 'detached' })
}

/** Leaves the bakery project in the middle of `git am`, at a patch that doesn't apply. */
export function applyPatchInVain({ projects: { bakery } }: App['world']): void {
  const products = bakery.read('src/products.ts')
  const priced = (cents: number) => ({
    'src/products.ts': products.replace(/cents: 4\d\d/, `cents: ${cents}`),
  })
  bakery.commit('Give discounts', {})
  bakery.git('switch', '--create', 'spring')
  bakery.commit('Spring prices', priced(480))
  bakery.write({ '.git/spring.patch': bakery.git('format-patch', '-1', '--stdout') })
  bakery.git('switch', 'main')
  bakery.commit('Cheaper rye', priced(400))
  try {
    bakery.git('am', '.git/spring.patch')
  } catch {
    // Expected: the patch doesn't apply, so `git am` stops in the middle.
  }
}

/** Leaves the bakery project in the middle of a merge, with a conflict in `src/products.ts`. */
export function mergeWithConflict({ projects: { bakery } }: App['world']): void {
  const priced = (cents: number) => ({
    'src/products.ts': bakery.read('src/products.ts').replace(/cents: 4\d\d/, `cents: ${cents}`),
  })
  bakery.commit('Give discounts', {})
  bakery.git('switch', '--create', 'spring')
  bakery.commit('Spring prices', priced(480))
  bakery.git('switch', 'main')
  bakery.commit('Cheaper rye', priced(400))
  try {
    bakery.git('merge', 'spring')
  } catch {
    // Expected: `git merge` stops because of the conflict.
  }
}
