/*
 * Shows a compact usage panel for one thread, fed by `useThreadUsage`. It draws bars if the
 * snapshot is ok and has at least one limit; in other cases, a status text explains why there are
 * none. That text also covers a snapshot that is ok but has just credits. The button for details
 * is left out on the chat sidebar surface.
 */
import { Gauge, X } from 'lucide-react'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { t } from '../../frame/text/t.ts'
import { isChatSidebarSurface } from '../../runtime/hostObjects.ts'
import { ThreadDock, ThreadDockBody } from '../../thread-pane/docks/kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../../thread-pane/docks/kit/ThreadDockHeader.tsx'
import { ThreadDockIconButton } from '../../thread-pane/docks/kit/ThreadDockIconButton.tsx'
import { Button } from '../../frame/controls/Button.tsx'
import { UsageWindowBars } from '../meters/UsageWindowBars.tsx'
import { usageStatusText } from '../usageFormat.ts'
import { revealUsageProvider } from '../useUsagePanelStore.ts'
import { useThreadUsage } from './useThreadUsage.ts'

/** Shows the limits of a thread's agent on a phone, above the composer. */
export function UsageChipPanel({ thread, onClose }: { thread: Thread; onClose: () => void }) {
  // The snapshot is undefined while a paired host's usage can't be read, and the body then shows
  // the status text.
  const { providerId, label, snapshot } = useThreadUsage(thread)
  const openDetails = () => {
    onClose()
    // A thread without a remote server passes null here, so the target is described by the
    // provider and the host together.
    revealUsageProvider(providerId, thread.remoteServerId ?? null)
  }
  return (
    <ThreadDock ariaLabel={t('Usage of {label}', { label })}>
      <ThreadDockHeader
        icon={Gauge}
        title={t('Usage')}
        countLabel={label}
        actions={
          <>
            {!isChatSidebarSurface() && (
              <Button
                size="sm"
                variant="ghost"
                aria-label={t('Usage details of {label}', { label })}
                onPress={openDetails}
              >
                {t('Details')}
              </Button>
            )}
            <ThreadDockIconButton danger label={t('Close usage')} tooltip={t('Close')} onPress={onClose}>
              <X />
            </ThreadDockIconButton>
          </>
        }
      />
      <ThreadDockBody>
        {snapshot?.status === 'ok' && snapshot.windows.length > 0 ? (
          <UsageWindowBars windows={snapshot.windows} showReset={false} showPace={false} />
        ) : (
          <p className="text-muted">{usageStatusText(snapshot, { appName: label, providerId })}</p>
        )}
      </ThreadDockBody>
    </ThreadDock>
  )
}
