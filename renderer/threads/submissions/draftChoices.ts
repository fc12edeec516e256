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
import type { Selection } from '../../drafts/view/selection.ts'
import type { DraftExperimentCandidate } from '../../drafts/experiment/useDraftExperiment.ts'

/** The tools that are switched on or off for one thread, which gets them when it starts. */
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
  /** None outside experiment mode. */
  candidates?: readonly DraftExperimentCandidate[] | undefined
  /** Those of an experiment that was called off. */
  endedCandidates?: readonly DraftExperimentCandidate[] | undefined
  worktree?: DraftWorktreeSelection | undefined
  /** A new worktree gets the uncommitted changes. */
  movesChanges?: true | undefined
  tools?: ToolFlags | undefined
  /** Shown in place of the draft's own agent, which lacks the mode that is looked at, until the user goes back or picks. */
  standIn?: { own: Selection; shown: Selection } | undefined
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
 * By project. They stay while the user looks at something else and over a reload, as the draft's text does: without its
 * candidates an experiment would start as one thread in the project's folder.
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
 * A text is everybody's: a browser's next tab, or the quick composer, must not send it to the project's folder. That nothing
 * is chosen for it any more is told as well.
 */
function leaveToOthers(projectId: string): void {
  try {
    const left = JSON.stringify(KeptSchema.parse(draftChoices(projectId)))
    const text = useAppStore.getState().draftContents[projectId] ?? emptyDraft
    if (left === '{}' && isEmptyDraft(text)) localStorage.removeItem(keyForOthers(projectId))
    else localStorage.setItem(keyForOthers(projectId), left)
  } catch {
    // Where storage is full, an earlier choice must not count as the last.
    webStorage()?.removeItem(keyForOthers(projectId))
  }
}

/** For a text that is there. Whichever window has chosen last has done so for all. */
export function takeOverDraftChoices(projectId: string): void {
  const left = KeptSchema.safeParse(parseJson(webStorage()?.getItem(keyForOthers(projectId)) ?? '')).data
  if (!left) return
  const here = draftChoices(projectId)
  const { worktree, movesChanges, tools } = left
  // Each window keeps its candidates in line with its composer: two would correct each other for ever.
  const candidates = Object.keys(here).length > 0 ? here.candidates : left.candidates
  const next = withFields(here, { worktree, movesChanges, tools, candidates })
  if (!isSameData(here, next)) useChoicesStore.setState((all) => setKey(all, projectId, next), true)
}

const returnListeners = new Set<(projectId: string) => void>()

/** For a composer that is open when a text comes back, which it must show with that text's own model and mode. */
export function watchDraftReturns(listener: (projectId: string) => void): () => void {
  returnListeners.add(listener)
  return () => returnListeners.delete(listener)
}

export function giveBackSelection(projectId: string, selection: DraftSelection): void {
  getComposerDraftStore()?.saveSelection('project', projectId, selection)
  for (const listener of returnListeners) listener(projectId)
}

/** For a window that was out of sight while the text may have been given another place. */
export function readDraftChoicesAnew(projectId: string): void {
  useChoicesStore.setState((all) => dropKey(all, projectId), true)
  takeOverDraftChoices(projectId)
}

/**
 * Takes over what another window has made of a new thread's text. What was chosen for it comes and goes with it: the next
 * text written here must not land in the worktree of one that was sent over there.
 */
export function catchUpProjectDraft(projectId: string): void {
  const read = () => ({
    text: useAppStore.getState().draftContents[projectId] ?? emptyDraft,
    id: getComposerDraftStore()?.currentIdentity('project', projectId)?.draftId,
  })
  const before = read()
  useAppStore.getState().catchUpDraftContent('project', projectId)
  const now = read()
  // Only here: over there the text may be about to be written anew.
  if (!isEmptyDraft(before.text) && (isEmptyDraft(now.text) || now.id !== before.id))
    useChoicesStore.setState((all) => dropKey(all, projectId), true)
  // The text may have been there before its worktree was chosen.
  if (!isEmptyDraft(now.text)) takeOverDraftChoices(projectId)
}
