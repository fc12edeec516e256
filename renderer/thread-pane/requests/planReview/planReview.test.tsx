import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { cleanup, render } from 'vitest-browser-react'
import '../../../theme/theme.css'
import { readTypedAnswer } from '../formKit/useRequestDraft.ts'
import { PlanReview } from './PlanReview.tsx'
import { usePlanReviewNotes } from './usePlanReviewNotes.ts'

const nothing = () => {}

it('selects the line whose number is pressed, though a comment was open above it', async () => {
  await render(
    <PlanReview
      plan={Array.from({ length: 9 }, (_, index) => `Step ${index + 1}\n`).join('')}
      isDisabled={false}
      notes={[]}
      overall=""
      onNotesChange={nothing}
      onWrittenChange={nothing}
      onOverallChange={nothing}
      onClose={nothing}
      onSubmit={nothing}
    />,
  )
  const comment = (line: number) => page.getByRole('group', { name: `Line ${line}`, exact: true })
  const number = page.getByRole('button', { name: 'Comment on line 6', exact: true })
  await page.getByText('Step 2').click()
  await expect.element(comment(2)).toBeVisible()

  const { top } = number.element().getBoundingClientRect()
  const press = (type: string) =>
    number.element().dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true }))
  press('mousedown')
  await expect.element(number).toHaveAttribute('aria-pressed', 'true')
  // Otherwise the pointer is over another line, which counts as dragged over.
  expect(number.element().getBoundingClientRect().top).toBe(top)
  press('mouseup')
  await expect.element(comment(6)).toBeVisible()
})

it('keeps a comment that was still being written when the review went away', async () => {
  const plan = 'Step 1\nStep 2'
  function Review() {
    const { notes, written, overall, ...review } = usePlanReviewNotes('t1', 'r1', plan)
    return (
      <PlanReview
        {...{ plan, notes, written, overall }}
        isDisabled={false}
        onNotesChange={review.setNotes}
        onWrittenChange={review.setWritten}
        onOverallChange={review.setOverall}
        onClose={nothing}
        onSubmit={nothing}
      />
    )
  }
  const field = page.getByRole('textbox', { name: 'Comment' })
  await render(<Review />)
  await page.getByText('Step 2').click()
  await field.fill('After lunch')
  await cleanup()
  expect(readTypedAnswer('t1', 'r1')).toContain('Line 2:\n```\nStep 2\n```\nFeedback: After lunch')

  await render(<Review />)
  await expect.element(field).toHaveValue('After lunch')
  await page.getByRole('button', { name: 'Add comment' }).click()
  await expect.element(page.getByText('1 comment')).toBeVisible()
  expect(readTypedAnswer('t1', 'r1').match(/After lunch/g)).toHaveLength(1)
})
