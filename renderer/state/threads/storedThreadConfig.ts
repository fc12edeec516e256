import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'

/** Returns the configuration to store. In a terminal, leaves out what only the graphical view needs. */
export function storedThreadConfig(
  thread: Pick<Thread, 'presentationMode'>,
  config: ThreadConfig,
): ThreadConfig {
  return thread.presentationMode === 'gui' ? config : toTerminalThreadConfig(config)
}

/**
 * Removes a `selectionBinding` that was made for the graphical view. It means nothing in a terminal, where
 * the user picks models in the agent's own interface.
 */
export function toTerminalThreadConfig(config: ThreadConfig): ThreadConfig {
  const { selectionBinding, ...rest } = config
  if (!selectionBinding || selectionBinding.owner.presentationMode === 'terminal') return config
  return rest as ThreadConfig
}
