import { useState } from 'react'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import { AskedConfirmation } from '../../../frame/controls/AskedConfirmation.tsx'
import { FollowUpEditForm } from './FollowUpEditForm.tsx'

const queued: PromptSegment[] = [{ kind: 'text', content: 'Bake rolls' }]
const onCancel = vi.fn()

function Edit() {
  const [segments, setSegments] = useState(queued)
  return (
    <>
      <FollowUpEditForm
        segments={segments}
        isEdited={segments !== queued}
        onChange={setSegments}
        isPending={false}
        takesFocus
        notice={undefined}
        onSave={vi.fn()}
        onKeep={vi.fn()}
        onCancel={onCancel}
      />
      <AskedConfirmation />
    </>
  )
}

it('asks before Escape drops what was typed', async () => {
  onCancel.mockClear()
  await render(<Edit />)
  await userEvent.keyboard('{Escape}')
  expect(onCancel).toHaveBeenCalledOnce()
  await userEvent.keyboard(' and bread{Escape}')
  await page.getByRole('button', { name: 'Cancel' }).last().click()
  await expect.element(page.getByRole('textbox')).toHaveValue('Bake rolls and bread')
  expect(onCancel).toHaveBeenCalledOnce()
})
