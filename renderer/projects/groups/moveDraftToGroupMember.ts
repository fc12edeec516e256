import { startTransition } from 'react'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import type { DraftSelection } from '../../contracts/records/threads/threadConfig.ts'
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

  const content = app.draftContents[sourceId]
  const isMoving = content !== undefined && isWorthMoving(content)
  const { candidates } = draftChoices(sourceId)
  useProjectGroupStore.getState().markProjectUsed(targetId)
  if (isMoving) carryOver(content, source, target)
  // The user may have selected several agents for an experiment. Move this selection together with the text.
  // If there is no text to move, only move the selection to an empty draft, because an existing text was
  // written for something else.
  const isTheirs = isMoving || isEmptyDraft(app.draftContents[targetId] ?? emptyDraft)
  if (candidates && isTheirs && canExperiment(target)) setDraftChoices(targetId, { candidates })
  app.discardDraftContent(sourceId)
  forgetDraftChoices(sourceId)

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

function carryOver(content: DraftContent, source: Project, target: Project): void {
  const app = useAppStore.getState()
  const drafts = getComposerDraftStore()
  const moved = withAttachmentSources(content, source)
  const held = app.draftContents[target.id]
  const isAlone = isEmptyDraft(held ?? emptyDraft)
  const isPlanned = ({ id }: Project) => drafts?.selection('project', id)?.mode === 'plan'
  const asksForPlan = isPlanned(source) || (!isAlone && isPlanned(target))
  // If the other project's draft is empty, forget what was selected for it earlier, because those choices
  // don't belong to the moved text.
  if (isAlone) forgetDraftChoices(target.id)
  drafts?.transferIdentity('project', source.id, target.id)
  app.saveDraftContent(target.id, held ? mergeDraftContent(moved, held) : moved)

  if (!source.lastDraftConfig) return
  const selection = withAgentOf(source.lastDraftConfig, target.lastDraftConfig)
  // If the user wanted a plan for either of the combined drafts, keep plan mode, so that the agent doesn't
  // start to work immediately.
  if (asksForPlan) selection.mode = 'plan'
  else if (selection.mode === 'plan') selection.mode = 'agent'
  app.updateProjectDraftConfig(target.id, selection)
  drafts?.saveSelection('project', target.id, selection)
}

/**
 * Combines the agent and model of the moved draft with the new project's other settings, such as permissions.
 */
function withAgentOf(source: DraftSelection, target: DraftSelection | undefined): DraftSelection {
  const selection: DraftSelection = { ...target, agentKind: source.agentKind, model: source.model }
  for (const key of ['effort', 'contextSize', 'fast', 'thinking', 'selectionBinding'] as const) {
    if (source[key] === undefined) delete selection[key]
    else Object.assign(selection, { [key]: source[key] })
  }
  return selection
}
