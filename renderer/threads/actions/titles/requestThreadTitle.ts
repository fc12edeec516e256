import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { readerOf } from '../../../contracts/records/agents/agentsAllowedToRead.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { makeThreadTitle } from '../../../contracts/helpers/makeThreadTitle.ts'
import { renameThreadCommand } from '../catalog/threadCommands.ts'
import { generateThreadTitle } from './generateThreadTitle.ts'

/** Requests a generated title for a thread. Ignores it if the thread was renamed before the title arrives. */
export function requestThreadTitle(
  threadId: string,
  projectLocation: ProjectLocation,
  agentStatuses: readonly AgentStatus[],
  titlePrompt: string,
  titleToReplace = makeThreadTitle(titlePrompt),
): void {
  const find = () => useAppStore.getState().threads.find(({ id }) => id === threadId)
  const thread = find()
  if (!thread) return
  const title = generateThreadTitle(projectLocation, agentStatuses, titlePrompt, [readerOf(thread)])
  const rename = title?.then((text) => {
    if (text.trim() && find()?.title === titleToReplace) renameThreadCommand(threadId, text.trim())
  })
  ignoreFailure(rename) // The thread keeps its current title.
}
