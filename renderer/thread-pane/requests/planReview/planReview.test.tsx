import { expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { cleanup, render } from 'vitest-browser-react'
import '../../../theme/theme.css'
import { useComposerInputInboxStore } from '../../../composer/inbox/useComposerInputInboxStore.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { showChat, startFakeHost, stopFakeHosts } from '../../../threads/actions/testActions.ts'
import { givenAnswers } from '../formKit/useRequestDraft.ts'
import { PlanReview } from './PlanReview.tsx'
import { sendOrOffer } from '../../compose/sendWithoutDraft.ts'
import { usePlanReviewNotes } from './usePlanReviewNotes.ts'

const nothing = () => {}

it('selects the line whose number is clicked, even if a comment is open above it', async () => {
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
  // The line must not move. Otherwise, the pointer would be over another line, which would count as dragging.
  expect(number.element().getBoundingClientRect().top).toBe(top)
  press('mouseup')
  await expect.element(comment(6)).toBeVisible()
})

it('keeps an unfinished comment after Escape, but sends it only if its field is open', async () => {
  let latest = 'Step 1\nStep 2'
  const requestId = crypto.randomUUID()
  const onSubmit = vi.fn()
  function Review() {
    const { plan, notes, written, overall, ...review } = usePlanReviewNotes('t1', requestId, latest)
    return (
      <PlanReview
        {...{ plan, notes, written, overall }}
        isDisabled={false}
        onNotesChange={review.setNotes}
        onWrittenChange={review.setWritten}
        onOverallChange={review.setOverall}
        onClose={nothing}
        onSubmit={onSubmit}
      />
    )
  }
  const field = page.getByRole('textbox', { name: 'Comment' })
  await render(<Review />)
  await page.getByText('Step 2').click()
  await field.fill('After lunch')
  await cleanup()
  expect(givenAnswers('t1')[requestId]).toContain('Line 2:\n```\nStep 2\n```\nFeedback: After lunch')

  await render(<Review />)
  await expect.element(field).toHaveValue('After lunch')
  await userEvent.keyboard('{Escape}')
  await expect.element(field).not.toBeInTheDocument()
  await page.getByText('Step 2').click()
  await expect.element(field).toHaveValue('After lunch')
  await page.getByRole('button', { name: 'Add comment' }).click()
  await expect.element(page.getByText('1 comment')).toBeVisible()
  expect(givenAnswers('t1')[requestId]!.match(/After lunch/g)).toHaveLength(1)

  // The plan's file is edited while the review is closed. The comment must stay with its line, which has
  // moved.
  await cleanup()
  latest = `Step 0\n${latest}`
  await render(<Review />)
  await page.getByRole('textbox', { name: 'Overall feedback' }).fill('Soon')
  expect(givenAnswers('t1')[requestId]).toContain('Line 2:\n```\nStep 2\n```\nFeedback: After lunch')

  await page.getByText('Step 1', { exact: true }).click()
  await field.fill('With salt')
  await userEvent.keyboard('{Escape}')
  await page.getByRole('button', { name: 'Ask for a revision' }).click()
  expect(onSubmit).toHaveBeenCalledWith(expect.stringMatching(/Soon[^]*After lunch/))
  expect(onSubmit).not.toHaveBeenCalledWith(expect.stringContaining('With salt'))
})

it('returns plan feedback to the composer if it never reached the host', async () => {
  onTestFinished(stopFakeHosts)
  showChat()
  const broken = new RemoteRequestError('The line broke.', 0, 'network', { requestMayHaveCommitted: true })
  startFakeHost({ sendThreadInput: () => Promise.reject(broken) })
  await expect(sendOrOffer('t1', 'Rye first')).rejects.toBe(broken)
  const items = () => Object.values(useAppStore.getState().runtimeItemsByIdByThread.t1 ?? {})
  const drain = () => useComposerInputInboxStore.getState().drain('t1')
  const [message] = items()
  drain() // Remove what earlier tests have added.

  const payload = { clientInputDelivery: 'failed' }
  const lost = { type: 'item.updated', threadId: 't1', itemId: message!.id, payload } as const
  useAppStore.getState().applyRuntimeEvent('t1', lost)
  expect(items()).toEqual([])
  expect(drain()).toEqual([[{ kind: 'text', content: 'Rye first' }]])
})
