import { afterEach, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { toast } from '../../../frame/toast/toast.ts'
import { useAppStore } from '../../../state/app/store.ts'
import type { ThreadGoalSummary } from '../../../state/docks/threadGoal.ts'
import '../../../theme/theme.css'
import { refused, startFakeHost, stopFakeHosts } from '../../../threads/actions/testActions.ts'
import { GoalDock } from './GoalDock.tsx'

afterEach(stopFakeHosts)

const goal: ThreadGoalSummary = {
  sourceItemId: 'g',
  itemState: 'updated',
  objective: 'Ship it',
  status: 'active',
  iterations: 3,
  timeUsedSeconds: 125,
}
const button = (name: string) => page.getByRole('button', { name })

it('offers only the actions that the host allows, and keeps an edit that the host refuses', async () => {
  const answers = [refused, () => undefined]
  const host = startFakeHost({ controlThreadGoal: () => answers.shift()?.() })
  const state: ThreadGoalSummary = { ...goal, availableActions: ['edit', 'pause', 'clear'] }
  await render(<GoalDock threadId="t1" state={state} placement="composer" onDismiss={() => undefined} />)
  await expect
    .element(page.getByRole('region', { name: 'Goal' }))
    .toHaveTextContent(/3 iterations·2m.*Ship it/)
  expect([button('Resume the goal').query(), button('Dismiss the goal').query()]).toEqual([null, null])

  await button('Edit the goal').click()
  await page.getByLabelText('Objective').fill(' Ship it ')
  await expect.element(button('Save')).toBeDisabled()
  await page.getByLabelText('Objective').fill('Ship it today ')
  await button('Save').click()
  await expect.element(page.getByLabelText('Objective')).toHaveValue('Ship it today ')
  await button('Save').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await button('Pause the goal').click()

  const onGoal = { threadId: 't1', goalItemId: 'g' }
  const edit = { ...onGoal, action: 'edit', objective: 'Ship it today' }
  await expect
    .poll(() => host.called('controlThreadGoal'))
    .toEqual([edit, edit, { ...onGoal, action: 'pause' }])
})

it('offers to restore a goal that was cleared before it was reached', async () => {
  startFakeHost({ controlThreadGoal: () => undefined })
  const told = vi.spyOn(toast, 'info').mockClear()
  const state: ThreadGoalSummary = { ...goal, availableActions: ['clear'] }
  await render(<GoalDock threadId="t1" state={state} placement="composer" />)
  await button('Clear the goal').click()
  await vi.waitFor(() => expect(told).toHaveBeenCalledOnce())
  told.mock.calls[0]?.[1]?.actionProps?.onPress?.()
  expect(useAppStore.getState().threadDraftContents.t1?.segments).toEqual([
    { kind: 'text', content: '/goal Ship it' },
  ])
})
