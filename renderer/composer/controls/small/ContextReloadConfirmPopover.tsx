/*
 * Shows a confirmation before the context size changes, and remembers the wish not to be asked
 * again. Ticking the box changes local state only; confirming writes the stored flag, which
 * shouldConfirmContextChange later reads. The popover is open for as long as it is rendered, so
 * the parent has to stop rendering it after either callback.
 */
import { Checkbox } from '@heroui/react/checkbox'
import { useState } from 'react'
import { readStoredFlag, writeStoredFlag } from '../../../contracts/settings/storedValues.ts'
import { ConfirmPopover } from '../../../frame/controls/ConfirmPopover.tsx'
import { t } from '../../../frame/text/t.ts'

const ASKS_KEY = 'quorvane-confirm-context-change'

/**
 * The flag says whether to ask, not whether to skip, so with nothing stored the answer is true.
 */
export const shouldConfirmContextChange = (): boolean => readStoredFlag(ASKS_KEY, true)

type Props = {
  anchorPosition: { x: number; y: number }
  contextLabel: string
  stopsSubagents?: boolean
  onConfirm: () => void
  onCancel: () => void
}

/** Asks for confirmation, because changing the context size restarts the agent's session. */
export function ContextReloadConfirmPopover({
  anchorPosition,
  contextLabel,
  stopsSubagents,
  onConfirm,
  onCancel,
}: Props) {
  const [asksNoMore, setAsksNoMore] = useState(false)

  function handleConfirm(): void {
    // Saved before onConfirm, so that a callback that reads the flag already sees the new value.
    // Cancelling with the box ticked saves nothing.
    if (asksNoMore) writeStoredFlag(ASKS_KEY, false)
    onConfirm()
  }

  return (
    <ConfirmPopover
      isOpen
      onOpenChange={(isOpen) => !isOpen && onCancel()}
      anchorPosition={anchorPosition}
      placement="top start"
      widthClassName="w-80 max-w-[calc(100vw-16px)]"
      title={t('Switch to {contextLabel}?', { contextLabel })}
      body={
        <>
          <p>{t("Changing the context size reloads the agent's session. The conversation is kept.")}</p>
          {stopsSubagents && (
            <p className="mt-1">{t('Running sub-agents and background commands stop too.')}</p>
          )}
        </>
      }
      actions={[{ label: t('Switch'), onPress: handleConfirm }]}
    >
      <Checkbox isSelected={asksNoMore} onChange={setAsksNoMore} className="mt-1">
        <Checkbox.Content className="text-xs">
          <Checkbox.Control>
            <Checkbox.Indicator />
          </Checkbox.Control>
          {t("Don't ask again")}
        </Checkbox.Content>
      </Checkbox>
    </ConfirmPopover>
  )
}
