/*
 * Shows a button that asks the host for an update check and reflects the updater's phase. The
 * answer doesn't come from the call but through the store, where a subscription turns it into a
 * toast.
 */
import { RefreshCw } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useAppUpdateProgressStore } from './useAppUpdateProgressStore.ts'

export function UpdateCheckIndicator() {
  const phase = useAppUpdateProgressStore((state) => state.phase)
  // Limits the toast to checks begun with this button. A ref suits this, since the subscription
  // reads the current value and no render depends on it.
  const hasAsked = useRef(false)
  // Subscribe to the store directly. A quick check may begin and end before this component renders, and would
  // otherwise be missed.
  useEffect(
    () =>
      useAppUpdateProgressStore.subscribe((state, before) => {
        // Checking to idle brings the toast; checking to downloading only clears the flag, so a
        // later idle stays silent.
        if (!hasAsked.current || state.phase === before.phase || state.phase === 'checking') return
        hasAsked.current = false
        if (state.phase === 'idle') toast.success(t('Quorvane is up to date'))
      }),
    [],
  )
  function check() {
    // Set before the call, so that a quick answer finds it.
    hasAsked.current = true
    ignoreFailure(callHost('checkForUpdate')) // The updater reports its failures as a status.
  }
  const busyLabel =
    phase === 'checking'
      ? t('Checking for updates…')
      : phase === 'downloading'
        ? t('Downloading update')
        : undefined
  return (
    <IconButton
      size="sm"
      label={busyLabel ?? t('Check for updates')}
      tooltipDelay={150}
      isDisabled={busyLabel !== undefined}
      onPress={check}
    >
      <RefreshCw className={phase === 'checking' ? 'animate-spin' : ''} />
    </IconButton>
  )
}
