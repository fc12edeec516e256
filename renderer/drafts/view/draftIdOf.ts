import { quickDraftId } from '../../state/drafts/draftIdsOfProject.ts'
import type { ThreadDraftViewProps } from './types.ts'

/** Returns the id under which a draft's text and choices are stored. */
export const draftIdOf = ({
  project,
  quickComposer,
}: Pick<ThreadDraftViewProps, 'project' | 'quickComposer'>) =>
  quickComposer ? quickDraftId(project.id) : project.id
