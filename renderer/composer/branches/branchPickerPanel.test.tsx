/*
 * Renders the panel in a real browser and checks that the keyboard still works after a click
 * outside the search field.
 */
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { BranchPickerPanel } from './BranchPickerPanel.tsx'

it('keeps the focus in the search field after a click on a heading', async () => {
  const branches = ['rye', 'spelt'].map((name) => ({ name, current: name === 'rye', commit: '' }))
  const list = { current: 'rye', defaultBranch: 'rye', branches }
  useGitStatusStore.setState({ branches: { bakery: list } })
  const onSelect = vi.fn()
  await render(
    <BranchPickerPanel
      selectionOnly
      projectId="bakery"
      currentBranch="rye"
      value="rye"
      deletingBranch={undefined}
      setDeletingBranch={vi.fn()}
      isMoving={false}
      setMoving={vi.fn()}
      onSelect={onSelect}
      onClose={vi.fn()}
    />,
  )
  await expect.element(page.getByRole('combobox')).toHaveFocus()
  // A click on a heading would normally blur the field. The heading prevents this on mouse down.
  await page.getByText('Local').click()
  // "sp" leaves only "spelt", so Enter chooses it. If the field had lost the focus, nothing would
  // be selected.
  await userEvent.keyboard('sp{Enter}')
  expect(onSelect.mock.calls).toEqual([[{ branch: 'spelt', isWorktree: false }]])
})
