/*
 * Steps that take the app to the list of pull requests, to one pull request, or to the review of a
 * worktree with pushed work. Opening the list or a pull request ends by waiting for something in
 * the new view, whereas switching tabs returns right after the press.
 */
import type { App } from '../harness/withApp.ts'
import { openReview } from './git.ts'

export async function openPullRequests({ page, press, windowKind }: App): Promise<void> {
  if (windowKind === 'phone') await press(page.getByRole('button', { name: 'More', exact: true }))
  await press(page.getByRole('button', { name: 'Pull requests', exact: true }))
  await page.getByRole('button', { name: /^Created by you/ }).waitFor()
}

/** Opens a pull request from the list by its title, and waits for its conversation. */
export async function openPullRequest(
  app: App,
  title = 'Let customers choose when to pick up',
): Promise<void> {
  await openPullRequests(app)
  await app.press(app.page.getByRole('button', { name: new RegExp(title) }))
  await app.page.getByRole('heading', { name: 'Conversation' }).waitFor()
}

export async function showTab({ page, press }: App, name: 'Summary' | 'Timeline' | 'Changes'): Promise<void> {
  // Matches just the start of the name, so a tab that is called "Changes 3" is found too.
  await press(page.getByRole('tab', { name: new RegExp(`^${name}`) }))
}

/** Pushes all work of the worktree, and opens its review. */
export async function openPushedWorktree(app: App): Promise<void> {
  const { page, press, world } = app
  world.worktree.commit('Explain gift cards')
  // The commit has to come first to be part of this push.
  world.worktree.git('push', '--set-upstream', 'origin', 'gift-cards')
  await openReview(app, world.threads.inWorktree)
  await press(page.getByRole('button', { name: 'Other ways to create it' }))
  await page.keyboard.press('Escape')
}
