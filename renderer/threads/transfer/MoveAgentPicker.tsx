/*
 * Renders a composer without a submit button, where the user picks the agent, its model options
 * and the first prompt for a moved thread. The selection hook holds the agent and its config, and
 * an effect reports them to the parent, which uses them when the move starts. The prompt belongs
 * to the parent and only passes through here.
 */
import { useEffect } from 'react'
import { useShallow } from 'zustand/react/shallow'
import {
  launchCapabilities,
  resolveAgentStartConfig,
  resolveLaunchConfig,
} from '../../agents/launch/resolveLaunchConfig.ts'
import { useProviderTargetSelection } from '../../agents/launch/useProviderTargetSelection.ts'
import { ThreadComposer } from '../../composer/controls/ThreadComposer.tsx'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { type ThreadConfig, transferDestinationConfig } from '../../contracts/records/threads/threadConfig.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { useHostSetting } from '../../remote/settings/hostSettings.ts'

export type MovedAgent = { kind: string; config: ThreadConfig }

type Props = {
  thread: Thread
  location: ProjectLocation
  agents: readonly AgentStatus[]
  isSourceAgentReady: boolean
  stopFirst: boolean
  isDisabled: boolean
  prompt: string
  onPromptChange: (prompt: string) => void
  onChange: (moved: MovedAgent) => void
}

/**
 * Lets the user choose the agent that continues the thread at its destination, and the first message to it.
 */
export function MoveAgentPicker({ thread, location, agents, isSourceAgentReady, ...props }: Props) {
  const { stopFirst, isDisabled, prompt, onPromptChange, onChange } = props
  const hiddenModelsByAgent = useHostSetting(location.remoteServerId, 'hiddenModels')
  // The selector builds a new object on each call, so without the shallow comparison every store
  // update would look like a change.
  const preferences = useSharedSettingsStore(
    useShallow(({ providerConfigs, providerModelPreferences, lastPresentationModeByAgent }) => ({
      providerConfigs,
      providerModelPreferences,
      lastPresentationModeByAgent,
    })),
  )
  const choices = { ...preferences, hiddenModelsByAgent, agents, projectLocation: location }
  const { agentKind, agent, config, controls } = useProviderTargetSelection({
    ...choices,
    initialAgentKind: isSourceAgentReady ? thread.agentKind : undefined,
    initialPresentationMode: 'gui',
    isDisabled,
    // The thread's own agent starts from the thread's config, while another agent starts from the
    // user's preferences, or from an empty config if none resolve. Either wish then goes through
    // the launch capabilities, which take the destination's hidden models into account.
    resolveInitialConfig(first, mode) {
      const isOwn = isSourceAgentReady && first.kind === thread.agentKind
      const wished = isOwn
        ? transferDestinationConfig(thread.config)
        : (resolveAgentStartConfig(first, mode, choices) ?? {})
      return resolveLaunchConfig(launchCapabilities(first, mode, hiddenModelsByAgent), mode, wished, location)
    },
  })
  // Also runs after mounting, so the parent knows the agent even if the user changes nothing. A
  // parent that passes a new function on each render is called again each time, so its handler
  // must not cause another render.
  useEffect(() => onChange({ kind: agentKind, config }), [agentKind, config, onChange])

  const { model, effort, contextSize, fast, thinking } = config
  const selectedAgentLabel = agent?.label ?? agentKind
  return (
    <ThreadComposer
      compact
      hideSubmitButton
      submitDisabled
      variant="draft"
      submitLabel=""
      onSubmit={() => undefined}
      controls={controls}
      toolbarLayoutKey={JSON.stringify([agentKind, 'gui', model, effort, contextSize, fast, thinking])}
      prompt={prompt}
      promptDisabled={isDisabled}
      onPromptChange={onPromptChange}
      placeholder={
        stopFirst
          ? t('Continue where you left off')
          : t('First message to {selectedAgentLabel}', { selectedAgentLabel })
      }
    />
  )
}
