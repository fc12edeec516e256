import { useState } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { describeAgentFailure } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { sendAgain } from '../../../threads/actions/input/sendAgain.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'
import { FailureMark } from '../tools/ToolRowFrame.tsx'

/**
 * Shown below a message that no agent received. If the host has the message, the user can send it again. If
 * only this window has it, its text is back in the composer.
 */
export function UnsentNote({ threadId, item }: { threadId: string; item: RuntimeItem }) {
  const [isBusy, setBusy] = useState(false)
  const { isUnsent, unsentReason, clientInputDelivery } = item.payload
  if (isUnsent !== true && clientInputDelivery !== 'failed') return null
  function send() {
    setBusy(true)
    void sendAgain(threadId, item.id)
      .catch(showFailure)
      .finally(() => setBusy(false))
  }
  return (
    <div className="flex flex-wrap items-center gap-x-2 text-chat-meta">
      <FailureMark note={t('Not sent')} />
      {isUnsent === true && typeof unsentReason === 'string' && (
        <span className="min-w-0 wrap-anywhere text-muted">{describeAgentFailure(unsentReason).summary}</span>
      )}
      {isUnsent === true && (
        <Button size="sm" variant="ghost" isDisabled={isBusy} onPress={send}>
          {t('Send again')}
        </Button>
      )}
    </div>
  )
}
