import { expect, it, onTestFinished } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../theme/theme.css'
import { ToastRegion } from '../../../frame/toast/ToastRegion.tsx'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { showChat, startFakeHost, stopFakeHosts } from '../../../threads/actions/testActions.ts'
import { FollowUpQueueDock } from './FollowUpQueueDock.tsx'

it('offers to restore a message that was removed from the queue', async () => {
  onTestFinished(stopFakeHosts)
  showChat()
  useAppStore.setState({ threadDraftContents: {} })
  startFakeHost({ removeQueuedThreadFollowUp: () => undefined })
  const items = [{ id: 'm', prompt: 'Bake rolls', stagedAt: '' }]
  await render(
    <>
      <FollowUpQueueDock threadId="t1" queue={{ items, paused: false } as never} onRestoreFocus={() => {}} />
      <ToastRegion />
    </>,
  )
  await page.getByRole('button', { name: 'Remove from the queue' }).click()
  await page.getByRole('button', { name: 'Add to prompt' }).click()
  expect(useAppStore.getState().threadDraftContents.t1?.segments).toMatchObject([{ content: 'Bake rolls' }])
})

it('says that a message is no longer queued if the user removes it too late', async () => {
  onTestFinished(stopFakeHosts)
  showChat()
  startFakeHost({
    removeQueuedThreadFollowUp: () =>
      Promise.reject(new RemoteRequestError('Queued follow-up not found: 4f1c.', 404, 'follow_up_not_found')),
  })
  const items = [{ id: '4f1c', prompt: 'Bake rolls', stagedAt: '' }]
  await render(
    <>
      <FollowUpQueueDock threadId="t1" queue={{ items, paused: false } as never} onRestoreFocus={() => {}} />
      <ToastRegion />
    </>,
  )
  await page.getByRole('button', { name: 'Remove from the queue' }).click()
  await expect.element(page.getByText('This message is no longer queued.')).toBeVisible()
  await expect.element(page.getByText('4f1c')).not.toBeInTheDocument()
})
