/*
 * Shows the add menu of a running thread, filled from the configuration that useLaunchConfig
 * returns for it. ProviderSessionControls wraps the menu and hands it the session actions through
 * a render function. The menu is read-only for tools, but picking files and opening a side chat
 * still work where they are offered.
 */
import { ProviderSessionControls } from '../../agents/session/ProviderSessionControls.tsx'
import { BUILTIN_AGENT_TOOL_TOGGLES } from '../../composer/builtinAgentTools.ts'
import { isModeToggleControl } from '../../composer/controls/controlFacts.ts'
import type { McpServerToggle } from '../../composer/menus/buildMcpServerToggles.ts'
import { ComposerAddMenu } from '../../composer/menus/ComposerAddMenu.tsx'
import type { ComposerControl } from '../../composer/types.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { canOpenSideChat, revealSideChat } from '../side-chat/openSideChat.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'
import { crewScopeFor } from '../crews/useCrewsForScope.ts'
import { useLaunchConfig } from './useThreadMcpServers.ts'

type Props = {
  thread: Thread
  projectLocation: ProjectLocation
  controls: readonly ComposerControl[]
  mcpServers: readonly McpServerToggle[]
  isDisabled: boolean
  /**
   * If undefined, the menu leaves out the option to add files.
   */
  onPickFiles: (() => void) | undefined
}

/** An agent receives its tools when it starts, so this menu shows them but can't change them. */
export function ThreadAddMenu({
  thread,
  projectLocation,
  controls,
  mcpServers,
  isDisabled,
  onPickFiles,
}: Props) {
  const { id, presentationMode } = thread
  const config = useLaunchConfig(thread)
  // Keeps the tools that are switched on in the launch configuration and are available at the
  // project's location. The list below can therefore mark each one as enabled without a further
  // check.
  const tools = BUILTIN_AGENT_TOOL_TOGGLES.filter(
    ({ configKey, isAvailable }) => config[configKey] && isAvailable(projectLocation),
  )
  // Only an explicit true counts, so a missing setting means off. In a WSL project the entry stays
  // hidden even if the setting is on.
  const usesComputer = config.computerUse === true
  return (
    <ProviderSessionControls thread={thread} presentationMode={presentationMode} isDisabled={isDisabled}>
      {(sessionActions) => (
        <ComposerAddMenu
          readOnly
          threadId={id}
          machineKey={crewScopeFor(projectLocation, thread.remoteServerId)}
          showFileOption={onPickFiles !== undefined}
          onPickFiles={onPickFiles}
          planControl={controls.find(isModeToggleControl)}
          onOpenSideChat={
            canOpenSideChat(id, presentationMode)
              ? () => void revealSideChat(id).catch(reportCommandFailure)
              : undefined
          }
          sessionActions={sessionActions}
          mcpServers={tools.map((descriptor) => ({ descriptor, enabled: true }))}
          customMcpServers={mcpServers}
          computerUse={{ enabled: usesComputer, visible: usesComputer && projectLocation.kind !== 'wsl' }}
        />
      )}
    </ProviderSessionControls>
  )
}
