import { expect, it, onTestFinished } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../theme/theme.css'
import { ToastRegion } from '../../../frame/toast/ToastRegion.tsx'
import { useAppStore } from '../../../state/app/store.ts'
import { showChat, startFakeHost, stopFakeHosts } from '../../../threads/actions/testActions.ts'
import { FollowUpQueueDock } from './FollowUpQueueDock.tsx'

it('gives a message back that was taken out of the queue', async () => {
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
