/*
 * Describes the rows about reviews and pull requests. Only the review mode is limited to windows
 * without a remote session; the others have no condition.
 */
import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

/**
 * Some titles don't contain "pull request" or "git", so the keywords carry short terms such as
 * `pr` for the search.
 */
export const GIT_ROWS = defineRows('git', {
  gitReviewMode: {
    title: msg('Review opens as'),
    description: msg('A panel beside the thread, or a separate page.'),
    keywords: 'git diff changes',
    desktopOnly: true,
  },
  defaultCreatePrAction: {
    title: msg('Creating a pull request'),
    description: msg('Create it immediately with a generated title and summary, or show the dialog first.'),
    keywords: 'pr',
  },
  defaultPrAutomation: {
    title: msg('After a pull request is created'),
    description: msg('Whether an agent fixes problems and then merges the pull request.'),
    keywords: 'pr automation watch',
  },
  mergeMethod: {
    title: msg('Merge method'),
    description: msg('Preselected for pull requests if the repository allows it.'),
    keywords: 'pr squash rebase',
  },
})
