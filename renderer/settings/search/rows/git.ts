import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

export const GIT_ROWS = defineRows('git', {
  gitReviewMode: {
    title: msg('Review opens as'),
    description: msg('A panel beside the thread, or a page of its own.'),
    keywords: 'git diff changes',
    desktopOnly: true,
  },
  defaultCreatePrAction: {
    title: msg('Creating a pull request'),
    description: msg('At once with a written title and summary, or after a dialog.'),
    keywords: 'pr',
  },
  defaultPrAutomation: {
    title: msg('After a pull request is created'),
    description: msg('Whether an agent fixes what fails, and merges it then.'),
    keywords: 'pr automation watch',
  },
  mergeMethod: {
    title: msg('Merge method'),
    description: msg('Chosen first for pull requests, where the repository allows it.'),
    keywords: 'pr squash rebase',
  },
})
