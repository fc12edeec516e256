import { useRef, useState } from 'react'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { readStoredText, writeStoredText } from '../../contracts/settings/storedValues.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import { seenNow } from '../../runtime/connections/seenNow.ts'
import { useAppStore } from '../../state/app/store.ts'
import { loadThreadFileCheckpoints } from '../../threads/actions/messages/threadFileCheckpoints.ts'
import { useItemMarkdownContext } from '../ItemMarkdownContext.ts'
import { useStableCallback } from '../list/useStableCallback.ts'
import type { CheckpointRevertDialogProps } from './CheckpointRevertDialog.tsx'
import {
  createCheckpointReverter,
  type CheckpointActions,
  type CheckpointRevertRequest,
} from './createCheckpointReverter.ts'

const SKIP_CONFIRMATION_KEY = 'quorvane-skip-revert-confirmation'

/** When to show the progress of a revert. Most reverts finish sooner. */
const NOTICE_AFTER_MS = 400

type Question = Omit<CheckpointRevertRequest, 'seen'> & {
  /**
   * Whether the host has recorded the files, so that they can be reverted, too. Stored when the dialog opens,
   * because the revert deletes that record while the dialog is still visible.
   */
  canRestoreFiles: boolean
  files?: readonly string[]
  withOthersWork?: readonly string[] | undefined
  pushed?: readonly string[] | undefined
  /** The files that the user doesn't want to revert. */
  kept?: ReadonlySet<string>
  isUntold?: boolean
  /** Resolves once the host has listed the files that the revert would change, or has failed to. */
  look?: Promise<Partial<Question>>
  dontAskAgain: boolean
  isInFlight: boolean
  error?: string
}

/** Asks the user before a revert, and performs it. */
export function useCheckpointRevert(
  threadId: string,
  {
    checkpointActions,
    projectLocation,
  }: {
    checkpointActions?: CheckpointActions
    projectLocation?: ProjectLocation
  },
) {
  const context = useItemMarkdownContext()
  const [performCheckpointRevert] = useState(() => createCheckpointReverter(threadId))
  const [question, setQuestion] = useState<Question>()
  const [isOpen, setOpen] = useState(false)
  const isLookingFirst = useRef(false)
  const change = (patch: Partial<Question>) => setQuestion((current) => current && { ...current, ...patch })

  async function revert(request: CheckpointRevertRequest): Promise<boolean> {
    const isDone = await performCheckpointRevert({ ...request, projectLocation }, checkpointActions)
    if (isDone) context?.onContentHeightChange?.()
    return isDone
  }

  const requestRevert = useStableCallback(async (itemId: string, userItemId: string) => {
    const seen = seenNow()
    const restoresFiles = () =>
      Boolean(projectLocation && useAppStore.getState().fileCheckpointsByThread[threadId]?.[itemId])
    // If the thread was just opened, first load which states of its files were recorded. Without them, the
    // dialog couldn't tell the user that files will be reverted.
    const load = async () => {
      if (projectLocation && !restoresFiles()) await loadThreadFileCheckpoints({ threadId, projectLocation })
    }
    const show = (answer: Partial<Question>) => {
      // If others have also changed a file, and their changes can't be separated from the agent's, it isn't
      // reverted by default. Older hosts revert all files, and don't say which ones are pushed.
      const found = answer.pushed ? { ...answer, kept: new Set(answer.withOthersWork) } : answer
      setQuestion((current) => (current?.itemId === itemId ? { ...current, ...found } : current))
      return found
    }
    const lookAtFiles = async () => {
      await load()
      if (!projectLocation || !restoresFiles()) return {}
      show({ canRestoreFiles: true })
      return callHost('listFilesToRevert', { threadId, checkpointItemId: itemId, projectLocation })
    }
    if (isLookingFirst.current) return
    // If the host can't list the files, stop waiting for the list. The host reverts the files in any case.
    const look = lookAtFiles().then(show, () => show({ isUntold: true }))
    let found: Partial<Question> = {}
    if (readStoredText(SKIP_CONFIRMATION_KEY) === '1') {
      isLookingFirst.current = true
      const endNotice = showRevertProgress()
      found = await look.finally(() => (isLookingFirst.current = false))
      // The user has only turned off the question for reverts that change no files. If files would be
      // reverted, ask anyway.
      if (!restoresFiles() || found.files?.length === 0) {
        revert({ itemId, userItemId, seen }).catch(showFailure).finally(endNotice)
        return
      }
      endNotice()
    }
    const canRestoreFiles = restoresFiles()
    const unanswered = { dontAskAgain: false, isInFlight: false }
    setQuestion({ itemId, userItemId, canRestoreFiles, look, ...unanswered, ...found })
    setOpen(true)
  })

  async function confirm(): Promise<void> {
    if (!question) return
    const seen = seenNow()
    change({ isInFlight: true, error: undefined })
    try {
      // Listing the files takes seconds in a big project. A user who confirms sooner must first see which
      // ones would be reverted.
      const found = question.files ? undefined : await question.look
      if (found?.files?.length) return
      const { itemId, userItemId, files, kept } = question
      const choice = kept && { files: files?.filter((path) => !kept.has(path)), kept: [...kept] }
      if (!(await revert({ itemId, userItemId, seen, choice }))) return
      if (question.dontAskAgain) writeStoredText(SKIP_CONFIRMATION_KEY, '1')
      setOpen(false)
      useAppStore.getState().requestComposerFocus(threadId)
    } catch (error) {
      change({ error: translateErrorMessage(error) })
    } finally {
      change({ isInFlight: false })
    }
  }

  const dialog: CheckpointRevertDialogProps = {
    isOpen,
    canRestoreFiles: question?.canRestoreFiles ?? false,
    ...(question?.files && { files: question.files }),
    ...(question?.withOthersWork && { withOthersWork: question.withOthersWork }),
    isLooking: !question?.files && !question?.isUntold,
    ...(question?.pushed && { pushed: question.pushed }),
    ...(question?.kept && { kept: question.kept, onKeptChange: (kept) => change({ kept }) }),
    dontAskAgain: question?.dontAskAgain ?? false,
    isInFlight: question?.isInFlight ?? false,
    errorMessage: question?.error,
    onDontAskAgainChange: (dontAskAgain) => change({ dontAskAgain }),
    onClose: () => setOpen(false),
    onConfirm: () => void confirm(),
  }
  return { requestRevert, dialog }
}

/** Shows the progress if there is no dialog to show it. Returns a function that ends this. */
function showRevertProgress(): () => void {
  let notice: string | undefined
  const timer = setTimeout(() => {
    notice = toast.info(t('Reverting…'), { isLoading: true, timeout: 0 })
  }, NOTICE_AFTER_MS)
  return () => {
    clearTimeout(timer)
    if (notice) toast.close(notice)
  }
}
