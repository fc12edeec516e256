import { startTransition } from 'react'
import { ProviderSwitchSchema } from '../../contracts/records/threads/threadInput.ts'
import type { TerminalSize } from '../../contracts/wire/terminalWatch.ts'
import { useAppStore } from '../../state/app/store.ts'
import { locateThread } from '../../threads/actions/input/locateThread.ts'
import { launchThread } from '../../threads/actions/launch/launchThread.ts'
import { reportThreadLaunchError } from '../../threads/actions/launch/reportThreadLaunchError.ts'
import { isOutcomeUncertainError } from '../../threads/actions/outcomes/isOutcomeUncertainError.ts'
import { isErrorAlreadyShown } from '../../threads/actions/outcomes/shownErrors.ts'

/**
 * Starts the launch that is queued for a thread's pane. Removes it from the store first, so that
 * it starts only once, no matter how often or in how many panes the thread is rendered. A
 * failure is shown in the thread.
 */
export async function consumePendingLaunch(threadId: string, initialSize: TerminalSize): Promise<void> {
  const { consumeThreadLaunch, connectingThreadIds, finishThreadConnecting } = useAppStore.getState()
  const located = locateThread(threadId)
  const launch = located && consumeThreadLaunch(threadId)
  if (!launch) return
  const connection = connectingThreadIds[threadId]
  try {
    const providerSwitch = ProviderSwitchSchema.optional().parse(launch.providerSwitch)
    await launchThread({ ...located, ...launch, providerSwitch, initialSize })
  } catch (error) {
    if (!isOutcomeUncertainError(error)) launch.providerSwitch?.onRefused?.()
    if (!isErrorAlreadyShown(error)) startTransition(() => reportThreadLaunchError(threadId, error))
  } finally {
    if (connection) finishThreadConnecting(threadId, connection)
  }
}
