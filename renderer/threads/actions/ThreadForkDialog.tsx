import { useState } from 'react'
import { isThreadForkEligible } from '../../contracts/records/threads/threadStatus.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { FormError } from '../../frame/controls/FormError.tsx'
import { Modal } from '../../frame/controls/Modal.tsx'
import { TextField } from '../../frame/controls/TextField.tsx'
import { t } from '../../frame/text/t.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { useThread } from '../../state/selectors/records.ts'
import { type ForkRequest, forkThread } from './forkThread.ts'
import { useThreadForkStore } from './useThreadForkStore.ts'

type Props = { sourceThreadId: string; throughItemId: string | undefined }

export function ThreadForkDialog({ sourceThreadId, throughItemId }: Props) {
  const source = useThread(sourceThreadId)
  const close = useThreadForkStore((state) => state.close)
  const [title, setTitle] = useState(() => t('{title} (fork)', { title: source?.title ?? '' }))
  // Keep the first request and repeat it in a retry, with the same ids. The host may have forked the thread
  // although the first attempt failed here.
  const [kept, keep] = useState<ForkRequest>()
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string>()
  const canFork =
    source !== undefined && title.trim() !== '' && (kept !== undefined || isThreadForkEligible(source))

  function submit() {
    if (!canFork || isBusy) return
    const ids = { threadId: crypto.randomUUID(), commandId: crypto.randomUUID() }
    const request = kept ?? { source, title: title.trim(), throughItemId, ...ids }
    keep(request)
    setBusy(true)
    setError(undefined)
    forkThread(request).then(close, (failure: unknown) => {
      setError(translateErrorMessage(failure))
      setBusy(false)
    })
  }

  return (
    <Modal
      isOpen
      onOpenChange={close}
      isLocked={isBusy}
      title={t('Fork thread')}
      footer={
        <>
          <Button variant="ghost" isDisabled={isBusy} onPress={close}>
            {t('Cancel')}
          </Button>
          <Button variant="primary" isDisabled={!canFork} isPending={isBusy} onPress={submit}>
            {t('Fork')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <p>{t('A new thread starts with this conversation. The original stays as it is.')}</p>
        <TextField
          autoFocus
          label={t('Title')}
          value={title}
          isDisabled={kept !== undefined}
          onChange={setTitle}
          onEnter={submit}
        />
        <FormError text={error} />
      </div>
    </Modal>
  )
}
