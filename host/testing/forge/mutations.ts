/*
 * Carries out GraphQL mutations on pull request records and on branches in git. Most mutations of
 * an existing pull request are built by onPullRequest, which finds the record, lets a callback
 * change it, stamps updatedAt and returns a newly built object; comment edits and reactions look
 * up their subject themselves. The callbacks make their checks before they change a record, so a
 * request refused by them leaves the records as they were. Merges and branch updates first write a
 * commit and then move the branch to it. Many changes are also noted as events for the timeline.
 */
import { GraphQLError } from 'graphql'
import { personObject, pullRequestObject } from './objects.ts'
import type { ForgeComment, ForgePerson, ForgePullRequest, ForgeReaction } from './records.ts'
import type { ForgeRepository } from './repository.ts'

/**
 * The input fields of all mutations together. The GraphQL schema has already checked that each mutation only
 * gets the fields that it defines.
 */
type Input = Record<
  | 'pullRequestId'
  | 'subjectId'
  | 'labelableId'
  | 'repositoryId'
  | 'pullRequestReviewCommentId'
  | 'id'
  | 'headRefName'
  | 'baseRefName'
  | 'title'
  | 'body'
  | 'content'
  | 'path'
  | 'event'
  | 'expectedHeadOid'
  | 'commitOID'
  | 'mergeMethod'
  | 'updateMethod',
  string
> & {
  draft?: boolean
  union?: boolean
  labelIds: string[]
  userIds?: string[]
  teamIds?: string[]
  threads?: { path: string; line: number; side?: 'LEFT' | 'RIGHT'; body: string }[]
}

/**
 * The GraphQL mutations of the simulated forge. They change its records and the branches of its git
 * repositories.
 */
export function mutations(repositories: readonly ForgeRepository[], people: readonly ForgePerson[]) {
  const notFound = (id: string) =>
    new GraphQLError(`Could not resolve to a node with the global id of '${id}'.`)

  // The input carries only the id, so every repository is searched. The repository is returned as
  // well, because the mutations need its viewer, rules and git commands.
  function find(id: string): [ForgeRepository, ForgePullRequest] {
    for (const repository of repositories) {
      const pullRequest = repository.pullRequests.find((one) => one.id === id)
      if (pullRequest) return [repository, pullRequest]
    }
    throw notFound(id)
  }

  // Review comments live inside their threads, so both kinds are joined for findComment to reach
  // either by its id.
  const commentsOf = ({ comments, threads }: ForgePullRequest) => [
    ...comments,
    ...threads.flatMap((thread) => thread.comments),
  ]
  function findComment(id: string): [ForgeRepository, ForgeComment] {
    for (const repository of repositories) {
      const comment = repository.pullRequests.flatMap(commentsOf).find((one) => one.id === id)
      if (comment) return [repository, comment]
    }
    throw notFound(id)
  }

  function newComment(repository: ForgeRepository, body: string): ForgeComment {
    const createdAt = new Date().toISOString()
    return { id: repository.nextId('C'), author: repository.viewer, body, createdAt, reactions: [] }
  }

  /** Creates a mutation that finds the pull request, changes it, and returns it to the client. */
  const onPullRequest =
    (change: (repository: ForgeRepository, pullRequest: ForgePullRequest, input: Input) => object | void) =>
    ({ input }: { input: Input }) => {
      // The mutations name the pull request's id differently. As the schema admits only the field
      // that a mutation defines, the first one present is the right one.
      const [repository, pullRequest] = find(input.pullRequestId ?? input.subjectId ?? input.labelableId)
      // The change has to run first, because pullRequestObject copies plain fields when it is
      // called. If the change throws, updatedAt stays as it was. Fields that it returns are added
      // next to `pullRequest`.
      const more = change(repository, pullRequest, input)
      pullRequest.updatedAt = new Date().toISOString()
      return { pullRequest: pullRequestObject(repository, pullRequest, people), ...more }
    }

  function editComment(id: string, body: string) {
    const [repository, comment] = findComment(id)
    // Only the viewer's own comments can be edited. The record itself is changed, so the list or
    // thread that holds it shows the new body.
    if (comment.author !== repository.viewer) {
      throw new GraphQLError(`${repository.viewer} does not have the correct permissions to execute this.`)
    }
    return Object.assign(comment, { body })
  }

  // Adds or removes the viewer's reaction. The viewer is taken out of the list in both cases, so
  // reacting twice does not count twice: for the viewer bob, ['ann', 'bob'] stays ['ann', 'bob']
  // when adding and becomes ['ann'] when removing. An entry may end up with nobody in it, which
  // reactionGroups reports as a count of 0.
  function react({ subjectId, content }: Input, isWanted: boolean) {
    const owner = subjectId.startsWith('PR_') ? find(subjectId) : findComment(subjectId)
    const [{ viewer }, subject] = owner as [ForgeRepository, { reactions: ForgeReaction[] }]
    const held = subject.reactions.find((reaction) => reaction.content === content)
    const by = (held?.by ?? []).filter((login) => login !== viewer)
    const next = { content, by: isWanted ? [...by, viewer] : by }
    subject.reactions = [...subject.reactions.filter((reaction) => reaction !== held), next]
    return { reaction: { content } }
  }

  return {
    createPullRequest({ input }: { input: Input }) {
      const repository = repositories.find(({ id }) => id === input.repositoryId)
      if (!repository) throw notFound(input.repositoryId)
      const { headRefName, baseRefName: base, title, body, draft } = input
      // `<owner>:<branch>` is a branch of a fork, whose commits exist in all repositories of its network.
      const [head, forkOwner] = headRefName.split(':').reverse() as [string, string?]
      // `ann:fix` is split and reversed to ['fix', 'ann'], so the head repository is `ann/`
      // followed by this repository's name. A plain `fix` leaves forkOwner undefined.
      const headRepository = forkOwner && `${forkOwner}/${repository.name}`
      const [headOid, baseOid] = [head, base].map((branch) => repository.resolve(`refs/heads/${branch}`))
      if (!headOid) throw new GraphQLError(`Head sha can't be blank, Head ref must be a branch`)
      if (!baseOid) throw new GraphQLError('Base ref must be a branch')
      if (repository.isAncestor(headOid, baseOid))
        throw new GraphQLError(`No commits between ${base} and ${head}`)
      // A branch of the same name in a fork is a different head, so headRepository is compared
      // too; it is undefined for a branch of this repository. Closed and merged pull requests do
      // not stand in the way of a new one.
      const isOpen = repository.pullRequests.some(
        (one) =>
          one.state === 'OPEN' &&
          one.head === head &&
          one.base === base &&
          one.headRepository === headRepository,
      )
      if (isOpen) throw new GraphQLError(`A pull request already exists for ${repository.owner}:${head}.`)
      const pullRequest = repository.open({
        title,
        body: body ?? '',
        head,
        base,
        isDraft: draft ?? false,
        ...(headRepository && { isCrossRepository: true, headRepository }),
      })
      return { pullRequest: pullRequestObject(repository, pullRequest, people) }
    },

    updatePullRequest: onPullRequest((repository, pullRequest, { title, body }) => {
      // This must come before the Object.assign below, which overwrites the previous title.
      if (title && title !== pullRequest.title) {
        const titles = { previousTitle: pullRequest.title, currentTitle: title }
        repository.note(pullRequest, 'RenamedTitleEvent', titles)
      }
      Object.assign(pullRequest, { title: title ?? pullRequest.title, body: body ?? pullRequest.body })
    }),

    closePullRequest: onPullRequest((repository, pullRequest) => {
      Object.assign(pullRequest, { state: 'CLOSED', closedAt: new Date().toISOString() })
      repository.note(pullRequest, 'ClosedEvent')
    }),

    reopenPullRequest: onPullRequest((repository, pullRequest) => {
      if (pullRequest.state === 'MERGED') throw new GraphQLError('Could not open the pull request.')
      Object.assign(pullRequest, { state: 'OPEN', closedAt: undefined })
      repository.note(pullRequest, 'ReopenedEvent')
    }),

    markPullRequestReadyForReview: onPullRequest((repository, pullRequest) => {
      pullRequest.isDraft = false
      repository.note(pullRequest, 'ReadyForReviewEvent')
    }),

    convertPullRequestToDraft: onPullRequest((repository, pullRequest) => {
      pullRequest.isDraft = true
      repository.note(pullRequest, 'ConvertToDraftEvent')
    }),

    enqueuePullRequest: onPullRequest((_repository, pullRequest) => {
      if (pullRequest.isQueued) throw new GraphQLError('Pull request is already in the merge queue')
      pullRequest.isQueued = true
    }),

    mergePullRequest: onPullRequest((repository, pullRequest, { expectedHeadOid, mergeMethod }) => {
      if (repository.rules.hasMergeQueue)
        throw new GraphQLError('Changes must be made through the merge queue')
      if (expectedHeadOid && expectedHeadOid !== pullRequest.headOid) {
        throw new GraphQLError('Head branch was modified. Review and try the merge again.')
      }
      // Only an open pull request that is not a draft gets a tree here, and a conflict leaves it
      // undefined or empty too. All these cases end in the same error as a merge method that the
      // repository does not allow.
      const tree =
        pullRequest.state === 'OPEN' && !pullRequest.isDraft ? repository.mergedTree(pullRequest) : undefined
      if (!tree || !repository.methods.includes(mergeMethod))
        throw new GraphQLError('Pull Request is not mergeable')
      const { baseOid, headOid, title, number, base } = pullRequest
      // Unlike on the real forge, rebasing several commits creates only one.
      const parents = mergeMethod === 'MERGE' ? ['-p', baseOid, '-p', headOid] : ['-p', baseOid]
      // commit-tree only writes the commit and moves no branch. The merged tree is the same for
      // each method; only the parents differ, as a squash or rebase does not record the head.
      const merged = repository.git('commit-tree', tree, ...parents, '-m', `${title} (#${number})`).trim()
      // The last argument is the value that the branch must still have. git refuses the update if
      // the base has moved in the meantime, so a newer commit on it is not dropped.
      repository.git('update-ref', `refs/heads/${base}`, merged, baseOid)
      const now = new Date().toISOString()
      Object.assign(pullRequest, {
        state: 'MERGED',
        mergedAt: now,
        closedAt: now,
        mergedBy: repository.viewer,
      })
      repository.note(pullRequest, 'MergedEvent', { mergeRefName: base })
    }),

    updatePullRequestBranch: onPullRequest((repository, pullRequest, { expectedHeadOid, updateMethod }) => {
      const { baseOid, headOid, head, base } = pullRequest
      if (expectedHeadOid && expectedHeadOid !== headOid) throw new GraphQLError('Head branch was modified.')
      const tree = repository.mergedTree(pullRequest)
      if (!tree) throw new GraphQLError('merge conflict between base and head')
      // REBASE gives a single commit on top of the base. Otherwise the head comes first, which
      // keeps the branch's own history on the first-parent line.
      const parents = updateMethod === 'REBASE' ? ['-p', baseOid] : ['-p', headOid, '-p', baseOid]
      const message = updateMethod === 'REBASE' ? pullRequest.title : `Merge branch '${base}' into ${head}`
      const updated = repository.git('commit-tree', tree, ...parents, '-m', message).trim()
      repository.git('update-ref', `refs/heads/${head}`, updated, headOid)
      repository.followPushes()
    }),

    addComment: onPullRequest((repository, pullRequest, { body }) => {
      const comment = newComment(repository, body)
      pullRequest.comments.push(comment)
      // The object must be built after the push, because its comments are collected at that
      // moment. `last: 1` then picks the new comment at the end of the list.
      const node = pullRequestObject(repository, pullRequest, people).comments({ last: 1 }).nodes[0]
      return { commentEdge: { node } }
    }),

    updateIssueComment: ({ input }: { input: Input }) => ({
      issueComment: editComment(input.id, input.body),
    }),
    updatePullRequestReviewComment: ({ input }: { input: Input }) => ({
      pullRequestReviewComment: editComment(input.pullRequestReviewCommentId, input.body),
    }),

    addReaction: ({ input }: { input: Input }) => react(input, true),
    removeReaction: ({ input }: { input: Input }) => react(input, false),

    addLabelsToLabelable: onPullRequest((repository, pullRequest, { labelIds }) => {
      // Going through the repository's labels ignores unknown ids, and skipping labels that are
      // already set prevents a second entry or event.
      for (const { id, name } of repository.labels) {
        if (!labelIds.includes(id) || pullRequest.labels.includes(name)) continue
        pullRequest.labels.push(name)
        repository.note(pullRequest, 'LabeledEvent', { label: name })
      }
    }),

    removeLabelsFromLabelable: onPullRequest((repository, pullRequest, { labelIds }) => {
      for (const { id, name } of repository.labels) {
        if (!labelIds.includes(id) || !pullRequest.labels.includes(name)) continue
        pullRequest.labels = pullRequest.labels.filter((label) => label !== name)
        repository.note(pullRequest, 'UnlabeledEvent', { label: name })
      }
    }),

    requestReviews: onPullRequest((repository, pullRequest, { userIds = [], teamIds = [], union }) => {
      // personObject gives teams the same `U_` prefix as users, so one comparison covers both
      // lists. Ids that match nobody are dropped.
      const wanted = people
        .map(({ login }) => login)
        .filter((login) => [...userIds, ...teamIds].includes(`U_${login}`))
      const before = pullRequest.requested
      // Without `union`, the wanted logins replace the old ones: ['ann', 'bob'] with ['bob', 'cy']
      // wanted becomes ['bob', 'cy'], which notes a request for cy and a removal for ann. A new
      // array is assigned, so `before` still holds the old logins for the comparisons below.
      pullRequest.requested = [...new Set([...(union ? before : []), ...wanted])]
      for (const login of pullRequest.requested.filter((one) => !before.includes(one))) {
        repository.note(pullRequest, 'ReviewRequestedEvent', { requestedReviewer: login })
      }
      for (const login of before.filter((one) => !pullRequest.requested.includes(one))) {
        repository.note(pullRequest, 'ReviewRequestRemovedEvent', { requestedReviewer: login })
      }
    }),

    addPullRequestReview: onPullRequest(
      (repository, pullRequest, { event, body, threads = [], commitOID }) => {
        if (commitOID && commitOID !== pullRequest.headOid)
          throw new GraphQLError('Commit is not part of the pull request')
        if (
          pullRequest.author === repository.viewer &&
          (event === 'APPROVE' || event === 'REQUEST_CHANGES')
        ) {
          const act = event === 'APPROVE' ? 'approve' : 'request changes on'
          throw new GraphQLError(`Can not ${act} your own pull request`)
        }
        // Threads can only be placed on files that the pull request changes. All paths are checked
        // before the review is stored, so one bad path rejects the whole review.
        const paths = new Set(repository.changedFiles(pullRequest).map(({ path }) => path))
        for (const { path } of threads) {
          if (!paths.has(path)) throw new GraphQLError('Path could not be resolved')
        }
        // An event outside this map, or none at all, gives a COMMENTED review, which
        // reviewDecision ignores.
        const states: Record<string, string> = { APPROVE: 'APPROVED', REQUEST_CHANGES: 'CHANGES_REQUESTED' }
        const review = {
          id: repository.nextId('RV'),
          author: repository.viewer,
          state: states[event] ?? 'COMMENTED',
          body: body ?? '',
          submittedAt: new Date().toISOString(),
        }
        pullRequest.reviews.push(review)
        // Submitting a review of any kind settles the request for the viewer's review.
        pullRequest.requested = pullRequest.requested.filter((login) => login !== repository.viewer)
        for (const { path, line, side, body: text } of threads) {
          pullRequest.threads.push({
            id: repository.nextId('T'),
            path,
            line,
            side: side ?? 'RIGHT',
            isResolved: false,
            isOutdated: false,
            comments: [newComment(repository, text)],
          })
        }
        return { pullRequestReview: { ...review, author: personObject(review.author, people) } }
      },
    ),

    markFileAsViewed: onPullRequest((repository, pullRequest, { path }) => {
      // The ls-tree output contains the blob id, so it changes with the file's content.
      // pullRequestObject compares it with the output at the current head and shows the mark as
      // dismissed once they differ.
      pullRequest.viewed.set(path, repository.git('ls-tree', pullRequest.headOid, '--', path))
    }),
    unmarkFileAsViewed: onPullRequest((_repository, pullRequest, { path }) => {
      pullRequest.viewed.delete(path)
    }),
  }
}
