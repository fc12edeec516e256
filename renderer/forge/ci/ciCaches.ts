import type {
  ActionsRun,
  ActionsWorkflow,
  ActionsWorkflowDefinition,
} from '../../contracts/records/git/actionsRun.ts'
import type { ForgeAccount } from '../../contracts/records/projects/project.ts'
import { createSharedAnswers } from '../../frame/util/sharedAnswers.ts'

/*
 * Caches for CI data of this window. A project or a workflow that was open before is shown immediately, while
 * it is read again.
 */

const MINUTE = 60_000

export const ciCaches = {
  workflows: createSharedAnswers<ActionsWorkflow[]>({ lifetimeMs: 10 * MINUTE }),
  runs: createSharedAnswers<ActionsRun[]>({ lifetimeMs: MINUTE }),
  definitions: createSharedAnswers<ActionsWorkflowDefinition>({ lifetimeMs: 10 * MINUTE }),
}

export const accountKey = ({ host, login }: ForgeAccount): string =>
  `${encodeURIComponent(host)}:${encodeURIComponent(login)}`

/** Builds a cache key. The parts go from the most general to the most specific. */
export const ciKey = (...parts: readonly (string | number)[]): string => parts.join('\0')
