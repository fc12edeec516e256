import type { ThreadDraftViewProps } from './types.ts'

/**
 * Returns the id under which a draft's text and choices are stored. The quick composer has its own draft for
 * each project. Otherwise, it would open on the text that is half-written in the main window, and send both.
 */
export const draftIdOf = ({
  project,
  quickComposer,
}: Pick<ThreadDraftViewProps, 'project' | 'quickComposer'>) =>
  quickComposer ? quickDraftId(project.id) : project.id

export const quickDraftId = (projectId: string) => `quick:${projectId}`
