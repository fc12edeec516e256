import { isSupervised } from '../../contracts/records/agents/capabilities.ts'
import type { ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'
import { withFields } from '../../state/app/recordKeys.ts'

type Permissions = Partial<Pick<ThreadConfig, 'approvalPolicy' | 'approvalsReviewer' | 'sandboxMode'>>

/**
 * Removes permissions under which the agent doesn't ask, so that its default ones apply. Use this for settings
 * that were selected for another project or agent: full access only counts where the user has selected it.
 */
export function withoutFullAccess<Config extends Permissions>(config: Config): Config {
  if (!config.approvalPolicy || isSupervised(config.approvalPolicy)) return config
  const none: Permissions = {
    approvalPolicy: undefined,
    approvalsReviewer: undefined,
    sandboxMode: undefined,
  }
  return withFields<Permissions>(config, none) as Config
}
