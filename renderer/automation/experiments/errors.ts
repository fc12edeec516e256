import { t } from '../../frame/text/t.ts'
import { isOutcomeUncertainError } from '../../threads/actions/outcomes/isOutcomeUncertainError.ts'

export class ManagedExperimentAuthorityUnavailableError extends Error {
  override name = 'ManagedExperimentAuthorityUnavailableError'
}

export class ManagedExperimentConflictError extends Error {
  override name = 'ManagedExperimentConflictError'

  constructor(cause?: unknown) {
    super(t('The experiment was changed elsewhere at the same time. Try again.'), { cause })
  }
}

export class ManagedExperimentNotFoundError extends Error {
  override name = 'ManagedExperimentNotFoundError'

  constructor() {
    super(t('This experiment no longer exists.'))
  }
}

export class ManagedExperimentOutcomeUncertainError extends Error {
  override name = 'ManagedExperimentOutcomeUncertainError'

  constructor(cause?: unknown) {
    super(t("The host didn't say whether it changed the experiment. Check it before you try again."), {
      cause,
    })
  }
}

/**
 * Whether the host may have applied a command although this window got an error. The window must not roll
 * back the change in this case.
 */
export function isManagedExperimentOutcomeUncertain(error: unknown): boolean {
  return error instanceof ManagedExperimentOutcomeUncertainError || isOutcomeUncertainError(error)
}
