import { startTransition } from 'react'
import { withoutFullAccess } from '../../agents/threadConfig/withoutFullAccess.ts'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import type { DraftSelection } from '../../contracts/records/threads/threadConfig.ts'
import { draftIdOf } from '../../drafts/view/draftIdOf.ts'
import { draftChoices, forgetDraftChoices, setDraftChoices } from '../../threads/submissions/draftChoices.ts'
import { segmentPromptText } from '../../runtime/values/segments.ts'
import { useAppStore } from '../../state/app/store.ts'
import { withAttachmentSources } from '../../state/drafts/draftAttachments.ts'
import {
  type DraftContent,
  emptyDraft,
  isEmptyDraft,
  mergeDraftContent,
} from '../../state/drafts/draftContent.ts'
import { createDraftPaneId } from '../../state/drafts/draftPaneId.ts'
import { getComposerDraftStore } from '../../state/drafts/getComposerDraftStore.ts'
import { projectsById } from '../../state/selectors/records.ts'
import { useProjectGroupStore } from './useProjectGroupStore.ts'

export type MoveDraftOptions = {
  /** The pane that contains the draft. Undefined if the draft fills the window. */
  paneId?: string | undefined
  /** If set, it is called instead of opening the draft in its new project. */
  onSelectProject?: ((projectId: string) => void) | undefined
  /** Whether this is the draft of the quick composer, which has its own. */
  quickComposer?: boolean | undefined
}

/** Moves a draft to another project, and opens it there. */
export function moveDraftToGroupMember(
  sourceId: string,
  targetId: string,
  options: MoveDraftOptions = {},
): void {
  const app = useAppStore.getState()
  const source = projectsById(app.projects).get(sourceId)
  const target = projectsById(app.projects).get(targetId)
  if (!source || !target || source === target) return

  const { quickComposer } = options
  const from = { project: source, draftId: draftIdOf({ project: source, quickComposer }) }
  const to = { project: target, draftId: draftIdOf({ project: target, quickComposer }) }
  const content = app.draftContents[from.draftId]
  const isMoving = content !== undefined && isWorthMoving(content)
  const { candidates } = draftChoices(from.draftId)
  useProjectGroupStore.getState().markProjectUsed(targetId)
  if (isMoving) carryOver(content, from, to)
  // The user may have selected several agents for an experiment. Move this selection together with the text.
  // If there is no text to move, only move the selection to an empty draft, because an existing text was
  // written for something else.
  const isTheirs = isMoving || isEmptyDraft(app.draftContents[to.draftId] ?? emptyDraft)
  if (candidates && isTheirs && canExperiment(target))
    setDraftChoices(to.draftId, {
      candidates: candidates.map((each) => ({ ...each, config: withoutFullAccess(each.config) })),
    })
  app.discardDraftContent(from.draftId)
  forgetDraftChoices(from.draftId)

  const { paneId, onSelectProject } = options
  if (onSelectProject) return onSelectProject(targetId)
  startTransition(() =>
    paneId ? app.replacePaneId(paneId, createDraftPaneId(targetId)) : app.moveDraft(targetId),
  )
}

const canExperiment = (project: Project) => !isHomeProject(project) && !project.remoteServerId

function isWorthMoving({ segments, attachments }: DraftContent): boolean {
  return attachments.length > 0 || segments.some((segment) => segmentPromptText(segment).trim() !== '')
}

type DraftPlace = { project: Project; draftId: string }

function carryOver(content: DraftContent, from: DraftPlace, to: DraftPlace): void {
  const [source, target] = [from.project, to.project]
  const app = useAppStore.getState()
  const drafts = getComposerDraftStore()
  const moved = withAttachmentSources(content, source)
  const held = app.draftContents[to.draftId]
  const isAlone = isEmptyDraft(held ?? emptyDraft)
  const isPlanned = ({ draftId }: DraftPlace) => drafts?.selection('project', draftId)?.mode === 'plan'
  const asksForPlan = isPlanned(from) || (!isAlone && isPlanned(to))
  // If the other project's draft is empty, forget what was selected for it earlier, because those choices
  // don't belong to the moved text.
  if (isAlone) forgetDraftChoices(to.draftId)
  drafts?.transferIdentity('project', from.draftId, to.draftId)
  app.saveDraftContent(to.draftId, held ? mergeDraftContent(moved, held) : moved)

  if (!source.lastDraftConfig) return
  const selection = withAgentOf(source.lastDraftConfig, target.lastDraftConfig)
  // If the user wanted a plan for either of the combined drafts, keep plan mode, so that the agent doesn't
  // start to work immediately.
  if (asksForPlan) selection.mode = 'plan'
  else if (selection.mode === 'plan') selection.mode = 'agent'
  app.updateProjectDraftConfig(target.id, selection)
  drafts?.saveSelection('project', to.draftId, selection)
}

/**
 * Combines the agent and model of the moved draft with the new project's other settings, such as permissions.
 */
function withAgentOf(source: DraftSelection, target: DraftSelection | undefined): DraftSelection {
  const settings = target?.agentKind === source.agentKind ? target : target && withoutFullAccess(target)
  const selection: DraftSelection = { ...settings, agentKind: source.agentKind, model: source.model }
  for (const key of ['effort', 'contextSize', 'fast', 'thinking', 'selectionBinding'] as const) {
    if (source[key] === undefined) delete selection[key]
    else Object.assign(selection, { [key]: source[key] })
  }
  return selection
}
