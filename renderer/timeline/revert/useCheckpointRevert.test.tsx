import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ToastRegion } from '../../frame/toast/ToastRegion.tsx'
import { callHost } from '../../runtime/bridge.ts'
import { setConnectionResumePoint } from '../../runtime/connections/connectionSequences.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testThread } from '../../state/app/testStore.ts'
import { CheckpointRevertDialog } from './CheckpointRevertDialog.tsx'
import type { CheckpointActions } from './createCheckpointReverter.ts'
import { useCheckpointRevert } from './useCheckpointRevert.ts'

vi.mock('../../runtime/bridge.ts', async (original) => ({ ...(await original<object>()), callHost: vi.fn() }))

const revertCheckpoint = vi
  .fn<CheckpointActions['revertCheckpoint']>()
  .mockResolvedValue({ outcome: 'completed' })

function Message({ sharedThreadCount }: { sharedThreadCount: number }) {
  const checkpointGuard = { hasSharedTree: sharedThreadCount > 0, sharedThreadCount }
  const { requestRevert, dialog } = useCheckpointRevert('ours', {
    checkpointActions: { revertCheckpoint },
    projectLocation: { kind: 'posix', path: '/work' },
  })
  return (
    <>
      <button onClick={() => void requestRevert('prompt', 'prompt')}>Revert to here</button>
      <CheckpointRevertDialog {...dialog} checkpointGuard={checkpointGuard} />
    </>
  )
}

it('asks before reverting files, even if the user disabled the confirmation for reverting conversations', async () => {
  localStorage.clear()
  vi.mocked(callHost).mockResolvedValue({ files: [], pushed: [] } as never)
  revertCheckpoint.mockClear()
  useAppStore.setState({ fileCheckpointsByThread: { ours: { prompt: {} as never } } })
  await render(<Message sharedThreadCount={1} />)
  const button = page.getByRole('button', { name: 'Revert to here' })
  const confirm = page.getByRole('button', { name: 'Revert', exact: true })
  await button.click()
  await expect.element(page.getByText(/Another thread is working in the same folder/)).toBeVisible()
  await page.getByRole('checkbox', { name: "Don't ask again" }).click({ force: true })
  await confirm.click()
  await expect.element(confirm).not.toBeInTheDocument()
  await button.click()
  await expect.poll(() => revertCheckpoint.mock.calls.length).toBe(2)

  const files = ['agents.ts', 'kept.ts', 'both.ts']
  const found = { files, withOthersWork: ['both.ts'], pushed: ['agents.ts'] }
  vi.mocked(callHost).mockResolvedValue(found as never)
  await button.click()
  await expect.element(page.getByText(/Already pushed/)).toBeVisible()
  await page.getByRole('checkbox', { name: /kept/ }).click({ force: true })
  expect(revertCheckpoint).toHaveBeenCalledTimes(2)
  await confirm.click()
  await expect.poll(() => revertCheckpoint.mock.calls.length).toBe(3)
  expect(revertCheckpoint.mock.lastCall![0]).toMatchObject({
    files: ['agents.ts'],
    kept: ['both.ts', 'kept.ts'],
  })
})

it('reverts only files that the dialog has listed, even if the user confirms at once', async () => {
  localStorage.clear()
  revertCheckpoint.mockClear()
  useAppStore.setState({ fileCheckpointsByThread: { ours: { prompt: {} as never } } })
  let tell = (_found: object) => undefined as void
  vi.mocked(callHost).mockImplementation(() => new Promise<never>((resolve) => (tell = resolve as never)))
  await render(<Message sharedThreadCount={0} />)
  await page.getByRole('button', { name: 'Revert to here' }).click()
  const confirm = page.getByRole('button', { name: 'Revert', exact: true })
  await confirm.click()
  tell({ files: ['notes.md'], withOthersWork: ['notes.md'], pushed: [] })
  await expect.element(page.getByText(/may have changed it/)).toBeVisible()
  await expect.element(confirm).toBeEnabled()
  expect(revertCheckpoint).not.toHaveBeenCalled()
  await confirm.click()
  await expect.poll(() => revertCheckpoint.mock.calls.length).toBe(1)
  expect(revertCheckpoint.mock.lastCall![0]).toMatchObject({ files: [] })
})

it('tells the host the last event that the user had seen when confirming the revert', async () => {
  localStorage.clear()
  revertCheckpoint.mockClear()
  useAppStore.setState({
    threads: [testThread('ours', { remoteServerId: 'desk' })],
    fileCheckpointsByThread: { ours: { prompt: {} as never } },
  })
  setConnectionResumePoint('desk', 5, 'run')
  let tell = (_found: object) => undefined as void
  vi.mocked(callHost).mockImplementation(() => new Promise<never>((resolve) => (tell = resolve as never)))
  await render(<Message sharedThreadCount={0} />)
  await page.getByRole('button', { name: 'Revert to here' }).click()
  await page.getByRole('button', { name: 'Revert', exact: true }).click()
  setConnectionResumePoint('desk', 9, 'run')
  tell({ files: [], pushed: [] })
  await expect.poll(() => revertCheckpoint.mock.lastCall?.[0].asSeen).toEqual({ epoch: 'run', seq: 5 })
})

it('shows the progress of a revert if the confirmation is disabled', async () => {
  localStorage.clear()
  localStorage.setItem('quorvane-skip-revert-confirmation', '1')
  useAppStore.setState({ fileCheckpointsByThread: { ours: { prompt: {} as never } } })
  vi.mocked(callHost).mockResolvedValue({ files: [] } as never)
  let finish = () => undefined as void
  revertCheckpoint.mockReturnValueOnce(
    new Promise((resolve) => (finish = () => resolve({ outcome: 'completed' }))),
  )
  await render(
    <>
      <Message sharedThreadCount={0} />
      <ToastRegion />
    </>,
  )
  await page.getByRole('button', { name: 'Revert to here' }).click()
  await expect.element(page.getByText('Reverting…')).toBeVisible()
  finish()
  await expect.element(page.getByText('Reverting…')).not.toBeInTheDocument()
})
