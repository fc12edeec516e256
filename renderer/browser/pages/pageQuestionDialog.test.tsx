import { expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { PageQuestion } from '../../contracts/wire/frames.ts'
import { PageQuestionDialog } from './PageQuestionDialog.tsx'

it.each<[PageQuestion, object]>([
  [{ kind: 'alert', message: 'Baked' }, { isAccepted: true }],
  [{ kind: 'confirm', message: 'Order?', site: 'shop.example:8080' }, { isAccepted: true }],
  [
    { kind: 'prompt', message: 'Name?', suggestion: 'Ann' },
    { isAccepted: true, text: 'Annx' },
  ],
  [{ kind: 'leave', message: '' }, { isAccepted: false }],
])("lets the user answer a web page's dialog with the keyboard alone: %o", async (question, answer) => {
  const onAnswer = vi.fn<(answer: object) => void>()
  const { getByRole } = await render(<PageQuestionDialog question={question} onAnswer={onAnswer} />)
  const name = 'site' in question ? `${question.site} says` : undefined
  await expect.element(getByRole('dialog', { name })).toBeVisible()
  if (question.kind === 'prompt') await userEvent.keyboard('{End}x')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => onAnswer.mock.calls).toEqual([[answer]])
})
