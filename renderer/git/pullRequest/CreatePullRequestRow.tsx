import { GitPullRequestCreate, SquarePen } from 'lucide-react'
import { useState } from 'react'
import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { updateHostSettings, useHostSettings } from '../../remote/settings/hostSettings.ts'
import { createPullRequest } from '../actions/createPullRequest.ts'
import { PHASE_LABELS } from '../commit/phaseLabels.ts'
import { type Choice, SplitButton } from '../commit/SplitButton.tsx'
import type { Review } from '../reviewTarget.ts'
import { useGitReviewPanelState } from '../useGitReviewActionStore.ts'
import { CreatePullRequestDialog } from './CreatePullRequestDialog.tsx'
import { isPushed, type NewPullRequest } from './newPullRequest.ts'

type Mode = 'dialog' | 'auto'

type Props = {
  review: Review
  status: GitStatusEntry
  /** Undefined if there is nothing to open a pull request for. */
  wanted: NewPullRequest | undefined
}

/**
 * Opens a pull request at once, or a dialog to check its texts first. The last choice becomes the main
 * button.
 */
export function CreatePullRequestRow({ review, status, wanted }: Props) {
  const { actionPhase, isCreatingPr } = useGitReviewPanelState(review.storeKey)
  const { mode, remember } = useCreateMode(review)
  const isOurs = actionPhase === 'generating-pr-summary' || actionPhase === 'creating-pr'
  const isBusy = isOurs || (mode === 'auto' && isCreatingPr)
  const [dialog, setDialog] = useState<{ wanted: NewPullRequest; isOpen: boolean }>()

  async function start(by: Mode): Promise<void> {
    if (!wanted) return
    if (by === 'dialog' || !(await createPullRequest(review, wanted))) setDialog({ wanted, isOpen: true })
  }
  const choices: Record<Mode, Choice> = {
    auto: {
      id: 'auto',
      label: t('Create pull request'),
      icon: GitPullRequestCreate,
      run: () => start('auto'),
    },
    dialog: {
      id: 'dialog',
      label: t('Create pull request…'),
      icon: SquarePen,
      run: () => start('dialog'),
    },
  }
  const other: Mode = mode === 'auto' ? 'dialog' : 'auto'
  return (
    <>
      <SplitButton
        variant="secondary"
        main={choices[mode]}
        others={[
          {
            ...choices[other],
            run() {
              remember(other)
              void start(other)
            },
          },
        ]}
        menuLabel={t('Other ways to create it')}
        isDisabled={!wanted || !isPushed(status) || isBusy || actionPhase !== null}
        disabledReason={wanted && !isPushed(status) && t('Push the branch first.')}
        busyText={isBusy && t(PHASE_LABELS[isOurs ? actionPhase : 'creating-pr'])}
      />
      {dialog && (
        <CreatePullRequestDialog
          review={review}
          wanted={wanted ?? dialog.wanted}
          isOpen={dialog.isOpen}
          onClose={() => setDialog({ ...dialog, isOpen: false })}
        />
      )}
    </>
  )
}

/**
 * Returns whether the main button opens a pull request at once or shows a dialog first, and a function to
 * change that. For a project on a paired host, the setting of that host applies.
 */
function useCreateMode({ projectLocation }: Review) {
  const hostId = projectLocation.remoteServerId
  const local = useSharedSettingsStore((settings) => settings.prCreateMode)
  const paired = useHostSettings(hostId)?.settings
  const mode: Mode = hostId ? (paired?.prCreateMode ?? 'dialog') : local
  function remember(next: Mode): void {
    if (!hostId) useSharedSettingsStore.getState().setPrCreateMode(next)
    else if (paired) updateHostSettings(hostId, () => ({ prCreateMode: next })).catch(showFailure)
  }
  return { mode, remember }
}
