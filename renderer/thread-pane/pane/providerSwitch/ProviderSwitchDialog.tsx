import { notBuiltView } from '../../../contracts/notBuilt.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type {
  DraftSelection,
  PresentationMode,
  ThreadConfig,
} from '../../../contracts/records/threads/threadConfig.ts'
import type { ExtractedContext } from '../../../contracts/records/threads/threadInput.ts'
import type { HostFileAccess } from '../../../runtime/values/hostFileAccess.ts'

export type ProviderSwitchChoice = [
  targetAgentKind: string,
  targetConfig: ThreadConfig,
  presentationMode: PresentationMode,
  prompt: string,
  segments: PromptSegment[] | undefined,
  mode: 'switch' | 'fork' | 'replace',
  handoffContext:
    | { strategy: 'context-file'; extracted: ExtractedContext | null }
    | { strategy: 'thread-transcript' },
]

/** Mounted only while it is open. */
export const ProviderSwitchDialog = notBuiltView<{
  thread: Thread
  projectLocation: ProjectLocation
  installedAgents: readonly AgentStatus[]
  pickFiles?: HostFileAccess['pickFiles']
  lastDraftConfig?: DraftSelection | undefined
  onClose: () => void
  onContinue: (...choice: ProviderSwitchChoice) => void
}>('continuing in another agent')
