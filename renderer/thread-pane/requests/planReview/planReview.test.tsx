import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../theme/theme.css'
import { PlanReview } from './PlanReview.tsx'

it('selects the line whose number is pressed, though a comment was open above it', async () => {
  const nothing = () => {}
  await render(
    <PlanReview
      plan={Array.from({ length: 9 }, (_, index) => `Step ${index + 1}\n`).join('')}
      isDisabled={false}
      notes={[]}
      overall=""
      onNotesChange={nothing}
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
