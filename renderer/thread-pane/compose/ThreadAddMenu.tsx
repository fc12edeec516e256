import { ProviderSessionControls } from '../../agents/session/ProviderSessionControls.tsx'
import { BUILTIN_AGENT_TOOL_TOGGLES } from '../../composer/builtinAgentTools.ts'
import { isModeToggleControl } from '../../composer/controls/controlFacts.ts'
import { buildMcpServerToggles } from '../../composer/menus/buildMcpServerToggles.ts'
import { ComposerAddMenu } from '../../composer/menus/ComposerAddMenu.tsx'
import type { ComposerControl } from '../../composer/types.ts'
import { McpServerConfigSchema } from '../../contracts/records/extensions/mcpServer.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { resolveLaunchMcpServers } from '../../contracts/settings/resolveLaunchMcpServers.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useProject } from '../../state/selectors/records.ts'
import { canOpenSideChat, revealSideChat } from '../side-chat/openSideChat.ts'
import { showSendFailure } from './showSendFailure.ts'

type Props = {
  thread: Thread
  projectLocation: ProjectLocation
  controls: readonly ComposerControl[]
  isDisabled: boolean
  onPickFiles: (() => void) | undefined
}

/** An agent gets its tools when it starts, so a thread only shows which it has. */
export function ThreadAddMenu({ thread, projectLocation, controls, isDisabled, onPickFiles }: Props) {
  const { id, projectId, presentationMode } = thread
  const project = useProject(projectId)
  const config = useAppStore((state) => state.runtimeLaunchConfigByThreadId[id]) ?? thread.config
  const mcpServers = useSharedSettingsStore((settings) => settings.mcpServers)
  const projectServers = (project?.mcpServers ?? []).flatMap(
    (server) => McpServerConfigSchema.safeParse(server).data ?? [],
  )
  const servers = resolveLaunchMcpServers(
    { mcpServers },
    { mcpServers: projectServers },
    config.mcpServerOverrides,
  ).mcpServers
  const tools = BUILTIN_AGENT_TOOL_TOGGLES.filter(
    ({ configKey, isAvailable }) => config[configKey] && isAvailable(projectLocation),
  )
  const usesComputer = config.computerUse === true
  return (
    <ProviderSessionControls thread={thread} presentationMode={presentationMode} isDisabled={isDisabled}>
      {(sessionActions) => (
        <ComposerAddMenu
          readOnly
          threadId={id}
          showFileOption={onPickFiles !== undefined}
          onPickFiles={onPickFiles}
          planControl={controls.find(isModeToggleControl)}
          onOpenSideChat={
            canOpenSideChat(id, presentationMode)
              ? () => void revealSideChat(id).catch(showSendFailure)
              : undefined
          }
          sessionActions={sessionActions}
          mcpServers={tools.map((descriptor) => ({ descriptor, enabled: true }))}
          customMcpServers={buildMcpServerToggles({
            servers,
            projectServers,
            projectId,
            projectLocation,
            editable: false,
          })}
          onManageMcpServers={() => usePanelStore.getState().openSettingsSection('mcpServers')}
          computerUse={{ enabled: usesComputer, visible: usesComputer && projectLocation.kind !== 'wsl' }}
        />
      )}
    </ProviderSessionControls>
  )
}
