import type {
  ActionsRun,
  ActionsWorkflow,
  ActionsWorkflowDefinition,
} from '../../contracts/records/git/actionsRun.ts'
import type { ForgeAccount } from '../../contracts/records/projects/project.ts'
import { createSharedAnswers } from '../../frame/util/sharedAnswers.ts'

/* What the window has read of CI. Coming back to a project or a workflow shows it at once, while it is read anew. */

const MINUTE = 60_000

export const ciCaches = {
  workflows: createSharedAnswers<ActionsWorkflow[]>({ lifetimeMs: 10 * MINUTE }),
  runs: createSharedAnswers<ActionsRun[]>({ lifetimeMs: MINUTE }),
  definitions: createSharedAnswers<ActionsWorkflowDefinition>({ lifetimeMs: 10 * MINUTE }),
}

export const accountKey = ({ host, login }: ForgeAccount): string =>
  `${encodeURIComponent(host)}:${encodeURIComponent(login)}`

/** Tells apart what was read, whoever asks. The parts come from the coarsest to the finest. */
export const ciKey = (...parts: readonly (string | number)[]): string => parts.join('\0')
