import { expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { COMPOSER_FILE_DRAG_TYPE, composerFileDrag } from '../../composer/composerFileDrag.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject } from '../../state/app/testStore.ts'
import { setDraftChoices } from '../../threads/submissions/draftChoices.ts'
import { DraftComposer } from './DraftComposer.tsx'

it("means the worktree's own copy by a file that is dragged in from the project's folder", async () => {
  const project = testProject('mill')
  const content = { segments: [{ kind: 'text' as const, content: 'Grind' }], attachments: [] }
  useAppStore.setState({ draftContents: { mill: content } })
  setDraftChoices('mill', {
    worktree: { isWorktree: true, worktreePath: '/worktrees/mill', branch: 'flour' },
  })
  const { container } = await render(<DraftComposer project={project} agentStatuses={[]} onStart={vi.fn()} />)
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
