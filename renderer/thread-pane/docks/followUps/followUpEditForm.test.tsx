import { useState } from 'react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import { AskedConfirmation } from '../../../frame/controls/AskedConfirmation.tsx'
import { returnLostFocus } from '../../../shell/effects/returnLostFocus.ts'
import { writeOnAfterPress } from '../../../shell/effects/writeOnAfterPress.ts'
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

it('asks for confirmation before Escape discards an edited message', async () => {
  onCancel.mockClear()
  await render(<Edit />)
  await userEvent.keyboard('{Escape}')
  expect(onCancel).toHaveBeenCalledOnce()
  await userEvent.keyboard(' and bread{Escape}')
  await page.getByRole('button', { name: 'Cancel' }).last().click()
  await expect.element(page.getByRole('textbox')).toHaveValue('Bake rolls and bread')
  expect(onCancel).toHaveBeenCalledOnce()
})

it('keeps the focus in an edited message after a click in the conversation', async () => {
  onTestFinished(returnLostFocus())
  onTestFinished(writeOnAfterPress())
  await render(
    <>
      <button type="button">Read: README.md</button>
      <Edit />
    </>,
  )
  await page.getByRole('textbox').click()
  await userEvent.keyboard('{End}')
  await page.getByRole('button', { name: 'Read' }).click()
  await expect.element(page.getByRole('textbox')).toHaveFocus()
  await userEvent.keyboard(' and bread')
  await expect.element(page.getByRole('textbox')).toHaveValue('Bake rolls and bread')
})
