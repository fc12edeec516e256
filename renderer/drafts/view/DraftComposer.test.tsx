/*
 * These browser tests render the draft views with made-up agents and projects, and check what a
 * user would see after drops, clicks and typing. Each test fills the shared stores first and
 * renders afterwards, so that the first render already finds its content, git status or choices.
 * Each test has its own project id, such as 'mill' or 'loft', because the stores live outside the
 * components and are keyed by that id. Two tests type through the keyboard without choosing a
 * target, so the text arrives only where the focus really is.
 */
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { testAgent, testCapabilities } from '../../agents/testAgent.ts'
import { COMPOSER_FILE_DRAG_TYPE, composerFileDrag } from '../../composer/composerFileDrag.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject } from '../../state/app/testStore.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { restoreDraftSelection, setDraftChoices } from '../../threads/submissions/draftChoices.ts'
import { ThreadDraftView } from '../ThreadDraftView.tsx'
import { DraftComposer } from './DraftComposer.tsx'

it("attaches the worktree's own copy of a file that is dragged in from the project's folder", async () => {
  const project = testProject('mill')
  const content = { segments: [{ kind: 'text' as const, content: 'Grind' }], attachments: [] }
  useAppStore.setState({ draftContents: { mill: content } })
  // Selects an existing worktree before the render, so the draft's working folder differs from the
  // project folder that the drag below names.
  setDraftChoices('mill', {
    worktree: { isWorktree: true, worktreePath: '/worktrees/mill', branch: 'flour' },
  })
  const { container } = await render(<DraftComposer project={project} agentStatuses={[]} onStart={vi.fn()} />)
  // The event is built by hand with the composer's own drag type. It must bubble, because React
  // listens at the root and not on the element itself.
  const dataTransfer = new DataTransfer()
  const root = { projectLocation: project.location }
  dataTransfer.setData(COMPOSER_FILE_DRAG_TYPE, composerFileDrag({ path: 'src/a.ts', type: 'file' }, root))
  container
    .querySelector('.quorvane-composer-shell')!
    .dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }))
  await expect
    .poll(() => useAppStore.getState().draftContents.mill?.attachments)
    .toMatchObject([{ path: 'src/a.ts' }])
})

it("the quick composer can switch to a chat if the agent's CLI was used last", async () => {
  const presentationModes = ['gui' as const, 'terminal' as const]
  const agent = testAgent('claude', { ...testCapabilities(['oak']), presentationModes })
  // The stored mode makes the draft open on the CLI tab. The first assertion confirms that start,
  // otherwise the click on Chat would prove nothing.
  useSharedSettingsStore.setState({ lastPresentationModeByAgent: { claude: 'terminal' } })
  await render(
    <DraftComposer quickComposer project={testProject('oven')} agentStatuses={[agent]} onStart={vi.fn()} />,
  )
  const chat = page.getByRole('tab', { name: 'Chat' })
  await expect.element(chat).toHaveAttribute('aria-selected', 'false')
  await chat.click()
  await expect.element(chat).toHaveAttribute('aria-selected', 'true')
})

it('shows the model of a restored prompt without taking the focus', async () => {
  const agent = testAgent('codex', testCapabilities(['oak', 'elm']))
  const project = testProject('yard')
  await render(<ThreadDraftView hideHero project={project} agentStatuses={[agent]} onStart={vi.fn()} />)
  await expect.element(page.getByRole('button', { name: 'Model: oak' })).toBeVisible()
  // Stands for another field that the user is typing in. It is appended to the body outside the
  // rendered tree, so the test has to remove it itself.
  const terminal = document.body.appendChild(document.createElement('textarea'))
  terminal.focus()
  restoreDraftSelection('yard', { agentKind: 'codex', model: 'elm' })
  await expect.element(page.getByRole('button', { name: 'Model: elm' })).toBeVisible()
  // This check comes after the wait for 'elm', so the render that could have moved the focus has
  // already happened.
  expect(document.activeElement).toBe(terminal)
  terminal.remove()
})

it("returns the focus to the prompt after a click, so that a space doesn't press the button again", async () => {
  const agent = testAgent('claude', {
    ...testCapabilities(['oak']),
    presentationModes: ['gui' as const, 'terminal' as const],
  })
  // Both file lists are empty, so there are no changes to bring along and the place control is a
  // plain button with two states.
  const status = { isRepo: true, branch: 'main', staged: [], unstaged: [] }
  useGitStatusStore.setState({ statuses: { loft: status as never } })
  await render(<DraftComposer project={testProject('loft')} agentStatuses={[agent]} onStart={vi.fn()} />)
  const prompt = page.getByRole('textbox', { name: 'Message' })
  await page.getByRole('tab', { name: 'CLI' }).click()
  // No element is named here. 'Sweep' reaches the prompt only if the click on the CLI tab has
  // moved the focus there.
  await userEvent.keyboard('Sweep')
  await page.getByRole('button', { name: 'Where the thread works: Project folder' }).click()
  await expect.element(prompt).toHaveFocus()
  await userEvent.keyboard(' the loft')
  await expect.element(prompt).toHaveTextContent('Sweep the loft')
  await expect
    .element(page.getByRole('button', { name: 'Where the thread works: New worktree' }))
    .toBeVisible()
})

it('adds one candidate per click, and none for spaces that are typed in the prompt afterwards', async () => {
  const agent = testAgent('codex', testCapabilities(['oak']))
  const status = { isRepo: true, branch: 'main', staged: [], unstaged: [] }
  useGitStatusStore.setState({ statuses: { barn: status as never } })
  const content = { segments: [{ kind: 'text' as const, content: 'Fill' }], attachments: [] }
  useAppStore.setState({ draftContents: { barn: content } })
  const candidate = { id: 'a', agentKind: 'codex', config: { model: 'oak' }, modelLabel: 'Oak' }
  // Starts the experiment with one candidate, so one click must give two. The typed text has two
  // spaces. If the button still had the focus, they could add two more, and the count would be
  // four.
  setDraftChoices('barn', { candidates: [candidate] })
  await render(<DraftComposer project={testProject('barn')} agentStatuses={[agent]} onStart={vi.fn()} />)
  await page.getByRole('button', { name: 'Add the chosen model as a candidate' }).click()
  const prompt = page.getByRole('textbox', { name: 'Message' })
  await expect.element(prompt).toHaveFocus()
  await userEvent.keyboard(' the barn')
  await expect.element(prompt).toHaveTextContent('Fill the barn')
  await expect.element(page.getByText('2 candidates')).toBeVisible()
})
