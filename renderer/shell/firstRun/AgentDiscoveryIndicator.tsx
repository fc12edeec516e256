import { createDeferredComponent } from '../deferred/createDeferredComponent.tsx'
import { Radar, Server, X } from 'lucide-react'
import { Suspense, useState } from 'react'
import { stopAgentDiscovery, useRemoteDiscoveryStore } from '../../agents/statuses/discoveryRuns.ts'
import { useAgentDiscoveryStore } from '../../agents/statuses/useAgentDiscoveryStore.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { useHasOpenDialog } from '../../frame/controls/closedByBack.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { t } from '../../frame/text/t.ts'
import { keepClearOfControls } from '../../frame/toast/keepClearOfControls.ts'
import { useHasBeenTrue } from '../../frame/util/useHasBeenTrue.ts'
import { type DiscoveredAgentRow, discoveredAgentRows, isPracticeOnly } from './discoveredAgentRows.ts'

const AgentDiscoveryScreen = createDeferredComponent(
  async () => (await import('./AgentDiscoveryScreen.tsx')).AgentDiscoveryScreen,
)

const PILL = 'flex items-center gap-1 rounded-panel bg-overlay p-1 text-sm shadow-overlay'

/**
 * Shows that the app is searching for agents: on a full screen or, once the user has hidden that screen, in a
 * small note in the corner.
 */
export function AgentDiscoveryIndicator() {
  const isRunning = useAgentDiscoveryStore((state) => state.inFirstLaunchDiscovery)
  const isHidden = useAgentDiscoveryStore((state) => state.discoveryHidden)
  // On a first start, the search begins while the user may be adding their first project in a dialog. Don't
  // show the discovery screen before the dialog is closed, because it would make the dialog inert.
  const isInDialog = useHasOpenDialog()
  const [isAskedFor, setAskedFor] = useState(false)
  const remoteRuns = useRemoteDiscoveryStore((state) => state.running)
  const showsScreen = isRunning && !isHidden && (isAskedFor || !isInDialog)
  const showsNote = isRunning && isHidden
  const needsScreen = useHasBeenTrue(showsScreen)
  return (
    <>
      <Suspense>{needsScreen && <AgentDiscoveryScreen isOpen={showsScreen} />}</Suspense>
      {(remoteRuns.size > 0 || showsNote) && (
        <div ref={keepClearOfControls} className="fixed right-5 bottom-5 z-36 flex flex-col items-end gap-2">
          {[...remoteRuns].map(([key, label]) => (
            <div key={key} role="status" className={`${PILL} gap-2 px-3 py-2`}>
              <Server aria-hidden className="size-4 text-muted" />
              <PixelLoader size="xs" />
              {t('Looking for agents…')}
              <span className="text-muted">{label}</span>
            </div>
          ))}
          {showsNote && <HiddenDiscovery onShow={() => setAskedFor(true)} />}
        </div>
      )}
    </>
  )
}

function HiddenDiscovery({ onShow }: { onShow: () => void }) {
  const rows = discoveredAgentRows(useAgentDiscoveryStore((state) => state.discoveredAgents))
  const isScanning = useAgentDiscoveryStore((state) => state.discoveryScanning)
  return (
    <div data-agent-discovery-indicator="" className={PILL}>
      <Button
        variant="ghost"
        aria-description={t('Show agent search')}
        onPress={() => {
          onShow()
          useAgentDiscoveryStore.getState().setDiscoveryHidden(false)
        }}
      >
        {isScanning ? <PixelLoader size="xs" /> : <Radar className="text-muted" />}
        <span aria-live="polite">{describeFound(rows, isScanning)}</span>
      </Button>
      <IconButton
        label={t(isScanning ? 'Stop looking' : 'Close')}
        tooltipDelay={150}
        tooltipPlacement="top"
        onPress={stopAgentDiscovery}
      >
        <X />
      </IconButton>
    </div>
  )
}

function describeFound(rows: readonly DiscoveredAgentRow[], isScanning: boolean): string {
  if (isScanning && rows.length === 0) return t('Looking for agents…')
  if (!isScanning && isPracticeOnly(rows)) return t('Only the practice agent found')
  return t('{count, plural, one {# agent found} other {# agents found}}', { count: rows.length })
}
