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
 * Removes `selectionBinding`, which only the model picker of the graphical view needs. In a terminal, the
 * user picks models in the agent's own interface.
 */
export function toTerminalThreadConfig(config: ThreadConfig): ThreadConfig {
  const { selectionBinding, ...rest } = config
  if (!selectionBinding || selectionBinding.owner.presentationMode === 'terminal') return config
  return rest as ThreadConfig
}
