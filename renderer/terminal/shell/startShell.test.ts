import { expect, it, vi } from 'vitest'
import { callHost } from '../../runtime/bridge.ts'
import { hostUnreachableError } from '../../runtime/client/errors.ts'
import { onHostReached } from '../../runtime/connections/onHostReached.ts'
import { closeShells } from './startShell.ts'

vi.mock('../../runtime/bridge.ts', () => ({ callHost: vi.fn() }))
vi.mock('../../runtime/connections/onHostReached.ts', () => ({ onHostReached: vi.fn() }))

it('closes a shell once its offline host is back', async () => {
  const stopWaiting = vi.fn()
  vi.mocked(onHostReached).mockReturnValue(stopWaiting)
  vi.mocked(callHost).mockRejectedValue(hostUnreachableError())
  await closeShells(['shell:a', undefined])
  const [[hostReached]] = vi.mocked(onHostReached).mock.calls as [[() => void]]

  hostReached() // It may be another host.
  await vi.waitFor(() => expect(callHost).toHaveBeenCalledTimes(2))
  vi.mocked(callHost).mockReset().mockResolvedValue(undefined)
  hostReached()
  await vi.waitFor(() => expect(stopWaiting).toHaveBeenCalledOnce())
  expect(callHost).toHaveBeenCalledWith('closeThread', { threadId: 'shell:a' })
})
