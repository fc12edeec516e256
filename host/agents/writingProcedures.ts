import { randomUUID } from 'node:crypto'
import type { ProcedurePayload } from '../../renderer/contracts/procedures/catalogue.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import { requireKnownFolder } from '../files/knownFolders.ts'
import { addedFileDiff } from '../git/addedFileDiff.ts'
import { findPullRequestBases } from '../git/branches.ts'
import { inCheckoutQueue } from '../git/checkoutQueue.ts'
import { type Contents, formatContents, freezeContents } from '../git/contents.ts'
import { git } from '../git/git.ts'
import { listUntracked } from '../git/readUntracked.ts'
import { refuseOpenConflicts, unfinishedCommand } from '../git/unfinished.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { procedure, type Procedure, type ProcedureCall } from '../http/procedure.ts'
import { requireRoomFor } from '../settings/requireRoomFor.ts'
import type { AgentRegistry } from './agentRegistry.ts'
import { askOnce } from './askOnce.ts'
import { plainTitle } from './plainTitle.ts'

/** The longest part of a diff that a model gets in order to describe it. More doesn't help the model. */
const MAX_DIFF_LENGTH = 60_000
const DIFF = ['diff', '--no-color', '--no-ext-diff', '--no-textconv', '--stat', '--patch'] as const

/** Procedures with which an agent writes titles, commit messages and summaries. */
export function createWritingProcedures(host: HostContext, agents: AgentRegistry): Procedure[] {
  let writing = 0
  const running = new Map<string, AbortController>()
  type Writer = Pick<ProcedurePayload<'generateTitle'>, 'agentKind' | 'selection' | 'language'>

  /** Does the work of a request that `cancelWriting` can end. */
  async function untilCancelled<Result>(
    { requestId = randomUUID() }: { requestId?: string | undefined },
    call: ProcedureCall,
    work: (call: ProcedureCall) => Promise<Result>,
  ): Promise<Result> {
    const cancelled = new AbortController()
    running.set(requestId, cancelled)
    try {
      return await work({ ...call, signal: AbortSignal.any([call.signal, cancelled.signal]) })
    } finally {
      running.delete(requestId)
    }
  }

  async function write(
    { agentKind, selection, language = 'English' }: Writer,
    { signal }: Pick<ProcedureCall, 'signal'>,
    task: string,
    material: string,
    yields = false,
  ): Promise<string> {
    // The user may have stopped the request while the host was reading the changes.
    signal.throwIfAborted()
    const definition = agents.require(agentKind, selection)
    const prompt = `${task} Write in ${language}. Answer with nothing else: no quotes, no explanation, no code fence.\n\n${material}`
    requireRoomFor(host, 'maxActiveGenerationHelpers', writing)
    writing += 1
    const errand = { definition, config: selection, prompt, host, signal, yields }
    const answer = await askOnce(errand).finally(() => (writing -= 1))
    const text = answer.replace(/^```\w*\n([\s\S]*?)\n?```$|^"([^"]*)"$/, '$1$2').trim()
    if (text) return text
    throw new HostError(502, 'agent_said_nothing', `${definition.label} gave no answer.`)
  }

  return [
    procedure('generateTitle', async (request, call) => {
      const task = 'Write a title of at most six words for a conversation that begins with the request below.'
      const title = await write(request, call, task, request.prompt.slice(0, 8000), true)
      return { title: plainTitle(title).slice(0, 80) }
    }),
    procedure('generateCommitMessage', (request, call) =>
      untilCancelled(request, call, async ({ session, signal }) => {
        const folder = locationHostPath(request.projectLocation)
        await requireKnownFolder(host, session, folder)
        if (request.isForCommit) await inCheckoutQueue(folder, () => refuseOpenConflicts(folder))
        const { contentsOf } = request
        const contents =
          contentsOf &&
          (await inCheckoutQueue(folder, async () =>
            (await unfinishedCommand(folder))
              ? undefined
              : freezeContents(folder, { addAll: true, ...contentsOf }),
          ))
        const changes = await describeChanges(folder, contents)
        const task =
          'Write a git commit message for the change below: one line of at most 72 characters that says what it does, and, only when the reason is not plain, an empty line and a few more.'
        const message = await write(request, { signal }, task, changes.slice(0, MAX_DIFF_LENGTH))
        return { message, ...(contents && { contents: formatContents(contents) }) }
      }),
    ),
    procedure('generatePrSummary', (request, call) =>
      untilCancelled(request, call, async ({ session, signal }) => {
        const folder = locationHostPath(request.projectLocation)
        await requireKnownFolder(host, session, folder)
        const { branch, baseBranch } = request
        for (const name of [branch, baseBranch]) {
          if (name.startsWith('-')) throw new HostError(400, 'invalid_branch', `"${name}" is no branch.`)
        }
        // Compare with the base branch on the remotes. The user's local copy of that branch, or the one in
        // their fork, may be missing or weeks old. Everything that others have merged since then would seem
        // to be part of the change.
        const remoteBases = await findPullRequestBases(folder, baseBranch, branch)
        const bases = remoteBases.length > 0 ? remoteBases : [baseBranch]
        const commits = await git(folder, ['log', '--format=%s%n%b', branch, '--not', ...bases, '--'])
        const start = (await git(folder, ['merge-base', branch, ...bases])).trim()
        const changes = await git(folder, [...DIFF, start, branch, '--'])
        const task =
          'Write the text of a pull request for the change below: a title in the first line, an empty line, then a short description in Markdown of what changes and why.'
        const material = `${commits}\n\n${changes}`.slice(0, MAX_DIFF_LENGTH)
        const [title = '', ...description] = (await write(request, { signal }, task, material)).split('\n')
        return { title: title.replace(/^#+\s*/, ''), description: description.join('\n').trim() }
      }),
    ),
    procedure('cancelWriting', ({ requestId }) => running.get(requestId)?.abort()),
  ]
}

/**
 * Returns the diff for which an agent writes a commit message. Only covers the project's folder, as other
 * staged changes in the repository don't belong to the project.
 */
async function describeChanges(folder: string, contents: Contents | undefined): Promise<string> {
  if (contents) return git(folder, [...DIFF, contents.base, contents.tree, '--', '.'])
  const staged = await git(folder, [...DIFF, '--cached', '--', '.'])
  return staged || (await git(folder, [...DIFF, '--', '.'])) + (await newFilesDiff(folder))
}

/**
 * Returns the diff of new files, which `git diff` leaves out. With
 * nothing staged, they are committed as well.
 */
async function newFilesDiff(folder: string): Promise<string> {
  let diff = ''
  for (const path of await listUntracked(folder)) {
    if (diff.length >= MAX_DIFF_LENGTH) break
    diff += await addedFileDiff(folder, path, MAX_DIFF_LENGTH)
  }
  return diff
}
