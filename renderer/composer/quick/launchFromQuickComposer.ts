import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { QuickComposerLaunch } from '../../contracts/shell/windows.ts'
import { settleClientSubmission } from '../../threads/submissions/send.ts'
import type { DraftLaunchRequest } from '../../drafts/view/types.ts'
import { useAskedQuestion } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import { getProject } from '../../state/selectors/records.ts'
import { launchClientSubmission } from '../../threads/actions/launch/launchClientSubmission.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'

/**
 * Starts the thread in the main window, which continues to show what it shows: the user may be writing there
 * next. Stores the outcome where the quick composer's own window waits for it.
 */
export async function launchFromQuickComposer({ projectId, input }: QuickComposerLaunch): Promise<void> {
  // The input comes from our own window, so it isn't validated here. The host validates what is sent to it.
  const request = input as DraftLaunchRequest
  const project = getProject(projectId)
  if (!project) {
    toast.danger(t('This project no longer exists.'))
    return ignoreFailure(settleClientSubmission(request.clientSubmissionId, 'failed'))
  }
  // This window stays behind others unless it has a question, such as whether the user trusts the project.
  const stopWatching = useAskedQuestion.subscribe(({ asked }) => {
    if (asked) ignoreFailure(callHost('focusWindow'))
  })
  await launchClientSubmission(project, { ...request, focus: false })
    .catch(reportCommandFailure)
    .finally(stopWatching)
}
