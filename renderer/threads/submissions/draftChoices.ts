import * as z from 'zod'
import { create } from 'zustand'
import { parseJson } from '../../contracts/helpers/parseJson.ts'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { lazy } from '../../contracts/kit.ts'
import {
  type DraftSelection,
  PresentationModeSchema,
  ThreadConfigSchema,
} from '../../contracts/records/threads/threadConfig.ts'
import { dropKey, setKey, withFields } from '../../state/app/recordKeys.ts'
import { useAppStore } from '../../state/app/store.ts'
import { emptyDraft, isEmptyDraft } from '../../state/drafts/draftContent.ts'
import type { DraftWorktreeSelection } from '../../state/drafts/draftsSlice.ts'
import { getComposerDraftStore } from '../../state/drafts/getComposerDraftStore.ts'
import { keepTyped } from '../../state/persistence/keepInSession.ts'
import { webStorage } from '../../state/persistence/webStorage.ts'
import type { DraftExperimentCandidate } from '../../drafts/experiment/useDraftExperiment.ts'

/** Tools that can be enabled or disabled for a single thread, which gets them when it starts. */
export const ToolFlagsSchema = lazy(() =>
  ThreadConfigSchema.pick({
    browserMcp: true,
    crossagentMcp: true,
    chromeMcp: true,
    computerUse: true,
    workflows: true,
  }),
)
export type ToolFlags = z.infer<typeof ToolFlagsSchema>

export type DraftChoices = {
  /** The agents of an experiment. Undefined if a single agent does the task. */
  candidates?: readonly DraftExperimentCandidate[] | undefined
  /** The agents of an experiment that the user cancelled. */
  endedCandidates?: readonly DraftExperimentCandidate[] | undefined
  worktree?: DraftWorktreeSelection | undefined
  /** Whether the user's uncommitted changes are moved into the new worktree. */
  movesChanges?: true | undefined
  tools?: ToolFlags | undefined
}

const KeptSchema = lazy(() =>
  z.object({
    candidates: z
      .array(
        z.object({
          id: z.string(),
          agentKind: z.string(),
          agentInstanceId: z.string().optional(),
          agentLabel: z.string().optional(),
          config: ThreadConfigSchema,
          presentationMode: PresentationModeSchema.optional(),
          icon: z.string().optional(),
          modelLabel: z.string(),
        }),
      )
      .optional(),
    worktree: z
      .object({
        branch: z.string().optional(),
        baseBranch: z.string().optional(),
        isWorktree: z.boolean(),
        worktreePath: z.string().optional(),
        isOfLaunch: z.literal(true).optional(),
      })
      .optional(),
    movesChanges: z.literal(true).optional(),
    tools: ToolFlagsSchema.optional(),
  }),
)

const none: DraftChoices = {}

/**
 * The worktree, tools and agents that the user chose for a project's next thread, keyed by project. Survives
 * reloads, as the draft's text does. If the worktree got lost, the text would be sent to an agent in the
 * project's own folder.
 */
const useChoicesStore = create<Record<string, DraftChoices>>()(() => ({}))
keepTyped(useChoicesStore, 'quorvane-draft-choices', z.record(z.string(), KeptSchema))

export const useDraftChoices = (projectId: string | undefined): DraftChoices =>
  useChoicesStore((all) => (projectId === undefined ? undefined : all[projectId]) ?? none)

export const draftChoices = (projectId: string): DraftChoices => useChoicesStore.getState()[projectId] ?? none

export function setDraftChoices(
  projectId: string,
  choices: { [Key in keyof DraftChoices]: DraftChoices[Key] | undefined },
): void {
  useChoicesStore.setState((all) => setKey(all, projectId, withFields(all[projectId] ?? none, choices)), true)
  leaveToOthers(projectId)
}

export function forgetDraftChoices(projectId: string): void {
  useChoicesStore.setState((all) => dropKey(all, projectId), true)
  leaveToOthers(projectId)
}

const keyForOthers = (projectId: string) => `quorvane-draft-choices:${projectId}`

/**
 * Shares the worktree and tools that are chosen for the next thread with other windows. They show the same
 * draft, and would otherwise send it to an agent in the project's own folder. If nothing is chosen any more,
 * shares that, too.
 */
function leaveToOthers(projectId: string): void {
  try {
    const left = JSON.stringify(KeptSchema.parse(draftChoices(projectId)))
    const text = useAppStore.getState().draftContents[projectId] ?? emptyDraft
    if (left === '{}' && isEmptyDraft(text)) localStorage.removeItem(keyForOthers(projectId))
    else localStorage.setItem(keyForOthers(projectId), left)
  } catch {
    // If storage is full, delete what was stored before, so that other windows don't use an outdated
    // worktree.
    webStorage()?.removeItem(keyForOthers(projectId))
  }
}

/**
 * Applies the worktree and tools that were last chosen for the project's next thread, in any window. Call
 * this only if the draft has text. Otherwise, the choices were made for an earlier text.
 */
export function takeOverDraftChoices(projectId: string): void {
  const left = KeptSchema.safeParse(parseJson(webStorage()?.getItem(keyForOthers(projectId)) ?? '')).data
  if (!left) return
  const here = draftChoices(projectId)
  const { worktree, movesChanges, tools } = left
  // If this window has its own choices, keep its agents for an experiment. Each window stores the agents of
  // its own composer, so two windows would overwrite each other's agents forever.
  const candidates = Object.keys(here).length > 0 ? here.candidates : left.candidates
  const next = withFields(here, { worktree, movesChanges, tools, candidates })
  if (!isSameData(here, next)) useChoicesStore.setState((all) => setKey(all, projectId, next), true)
}

const returnListeners = new Set<(projectId: string) => void>()

/**
 * Notifies an open composer when the text of an unsent message returns to its draft, so that it shows the
 * model and mode of that text.
 */
export function watchDraftReturns(listener: (projectId: string) => void): () => void {
  returnListeners.add(listener)
  return () => returnListeners.delete(listener)
}

export function restoreDraftSelection(projectId: string, selection: DraftSelection): void {
  getComposerDraftStore()?.saveSelection('project', projectId, selection)
  for (const listener of returnListeners) listener(projectId)
}

/**
 * Loads another window's changes to the draft of a new thread, together with the chosen worktree and tools.
 * If the other window has sent the draft, its worktree is forgotten here, so that the next text isn't sent
 * there, too.
 */
export function reloadProjectDraft(projectId: string): void {
  const read = () => ({
    text: useAppStore.getState().draftContents[projectId] ?? emptyDraft,
    id: getComposerDraftStore()?.currentIdentity('project', projectId)?.draftId,
  })
  const before = read()
  useAppStore.getState().catchUpDraftContent('project', projectId)
  const now = read()
  // Another window has sent the text, so forget the worktree and tools that were chosen for it. Only do so in
  // this window, because the user may already be writing a new text in the other one.
  if (!isEmptyDraft(before.text) && (isEmptyDraft(now.text) || now.id !== before.id))
    useChoicesStore.setState((all) => dropKey(all, projectId), true)
  // The draft's text may come from another window, so also apply the worktree and tools that were chosen
  // there.
  if (!isEmptyDraft(now.text)) takeOverDraftChoices(projectId)
}
