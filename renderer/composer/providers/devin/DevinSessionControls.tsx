/*
 * Turns the session actions that the host reports into buttons for the `children` function, and
 * opens a dialog for the chosen one. The inventory decides what is offered: the matching panels
 * once it is ready, a retry after a failure, and nothing before that. The dialog state carries the
 * identity of its session, so that a result can't carry over into another one.
 */
import { createDeferredComponent } from '../../../shell/deferred/createDeferredComponent.tsx'
import { RotateCw, ScrollText, SquarePen } from 'lucide-react'
import { Suspense, useState } from 'react'
import { msg, t } from '../../../frame/text/t.ts'
import type {
  ProviderSessionControlsProps,
  SessionAction,
} from '../../../agents/session/ProviderSessionControls.tsx'
import {
  sessionActionIdentity,
  useSessionActionInventory,
} from '../../../agents/session/useSessionActionInventory.ts'
import type { SessionActionPanel } from './SessionActionDialog.tsx'

const SessionActionDialog = createDeferredComponent(
  async () => (await import('./SessionActionDialog.tsx')).SessionActionDialog,
)

/**
 * The order here is the order of the buttons, whatever order the host reports. `actionId` is
 * matched against the inventory and later sent to the host.
 */
const PANELS = [
  { id: 'revise', actionId: 'devin.command.revise', label: msg('Revise a command'), icon: <SquarePen /> },
  { id: 'rules', actionId: 'devin.rules.list', label: msg('Rules'), icon: <ScrollText /> },
] as const

export function DevinSessionControls({ thread, isDisabled, children }: ProviderSessionControlsProps) {
  const identity = sessionActionIdentity(thread)
  const { inventory, retryInventory } = useSessionActionInventory(thread.id, identity)
  // The dialog stays mounted after it was closed, and keeps its result until the session changes.
  const [dialog, setDialog] = useState<{ identity: string; panel: SessionActionPanel; isOpen: boolean }>()
  // Setting the state during rendering makes React render again before it shows the old session's
  // dialog. The next pass finds no dialog, so this doesn't loop.
  if (dialog && dialog.identity !== identity) setDialog(undefined)

  const offered =
    inventory.state === 'ready' ? PANELS.filter(({ actionId }) => inventory.actionIds.includes(actionId)) : []
  const actions: SessionAction[] =
    inventory.state === 'failed'
      ? [
          {
            id: 'retry',
            label: t('Retry'),
            detail: inventory.message,
            icon: <RotateCw />,
            isDisabled,
            onAction: retryInventory,
          },
        ]
      : offered.map((panel) => ({
          id: panel.id,
          label: t(panel.label),
          icon: panel.icon,
          isDisabled,
          // Checks `isDisabled` again, because the caller renders the button and may not disable
          // it.
          onAction: () => !isDisabled && setDialog({ identity, panel, isOpen: true }),
        }))

  return (
    <>
      {children?.(actions)}
      {dialog && (
        <Suspense>
          <SessionActionDialog
            threadId={thread.id}
            panel={dialog.panel}
            isOpen={dialog.isOpen}
            isDisabled={isDisabled}
            onClose={() => setDialog({ ...dialog, isOpen: false })}
          />
        </Suspense>
      )}
    </>
  )
}
