import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'

/** The form in which a thread keeps a configuration. */
export function storedThreadConfig(
  thread: Pick<Thread, 'presentationMode'>,
  config: ThreadConfig,
): ThreadConfig {
  return thread.presentationMode === 'gui' ? config : toTerminalThreadConfig(config)
}

/** In a terminal the agent's own interface picks models, so a binding made for structured sessions says nothing. */
export function toTerminalThreadConfig(config: ThreadConfig): ThreadConfig {
  const { selectionBinding, ...rest } = config
  if (!selectionBinding || selectionBinding.owner.presentationMode === 'terminal') return config
  return rest as ThreadConfig
}
