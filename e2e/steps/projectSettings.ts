import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { earlierSession } from '../../host/testing/earlierSession.ts'
import type { AppWindow } from '../harness/appWindow.ts'
import type { Place } from '../world/place.ts'
import { projectPath } from '../world/repositories.ts'

export async function openProjectSettings(app: AppWindow, project: string): Promise<void> {
  const { page, press, windowKind } = app
  await press(
    page.getByRole('button', { name: windowKind === 'phone' ? 'Filter' : 'All projects', exact: true }),
  )
  await press(page.getByRole('button', { name: `Options for ${project}` }))
  await press(page.getByText('Project settings', { exact: true }))
  await page.getByRole('button', { name: 'Worktrees', exact: true }).waitFor()
}

export async function goToProjectSection({ page, press }: AppWindow, name: string): Promise<void> {
  const button = page.getByRole('button', { name, exact: true }).last()
  // A phone shows either the list of sections or one section, so return to the list if necessary.
  if (!(await button.isVisible())) await press(page.getByRole('button', { name: /^Back:/ }))
  await press(button)
  await page.locator('.settings-page__title', { hasText: name }).waitFor({ state: 'attached' })
}

export async function chooseOption(
  { page, press, windowKind }: AppWindow,
  select: string,
  option: string,
): Promise<void> {
  await press(page.getByRole('button', { name: new RegExp(select) }))
  const list = page.getByRole(windowKind === 'phone' ? 'dialog' : 'listbox').last()
  await press(list.getByText(option, { exact: true }))
  await list.waitFor({ state: 'detached' })
}

/**
 * Gives the practice agent two earlier sessions: one in the handbook's folder, and
 * one in a folder that no longer exists.
 */
export function giveAgentAPast(place: Place): void {
  const file = join(place.folder, 'sessions.json')
  const sessions = [
    earlierSession('oven', 'The cold oven', projectPath(place, 'handbook')),
    earlierSession('mill', 'The old mill', join(place.home, 'mill')),
  ]
  writeFileSync(file, JSON.stringify(sessions))
  place.env.PRACTICE_SESSIONS = file
}
