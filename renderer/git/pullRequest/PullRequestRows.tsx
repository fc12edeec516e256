import { notBuiltView } from '../../contracts/notBuilt.ts'
import type { Review } from '../reviewTarget.ts'

/** The branch's pull request with its checks, or the way to create one. */
export const PullRequestRows = notBuiltView<{ review: Review }>('pull request rows of the git review')
