/*
 * Picks the phone or the desktop page for the list of hosts by layout. Only the phone page
 * receives the callback that opens a host's settings.
 */
import { useCompactLayout } from '../../../runtime/values/viewport.ts'
import { RemoteServersPage } from './RemoteServersPage.tsx'
import { RemoteServersPhonePage } from './RemoteServersPhonePage.tsx'

type Props = { onOpenDesktopSettings?: ((connectionKey: string) => void) | undefined }

export function RemoteServersSection({ onOpenDesktopSettings }: Props) {
  return useCompactLayout() ? (
    <RemoteServersPhonePage onOpenDesktopSettings={onOpenDesktopSettings} />
  ) : (
    <RemoteServersPage />
  )
}
