/*
 * Provides the texts and errors for messages that weren't sent or may have arrived, and for drafts
 * that couldn't be stored.
 */
import { clientDraftPersistenceError } from '../../frame/text/clientDraftPersistenceError.ts'
import { t } from '../../frame/text/t.ts'
import { RemoteRequestError } from '../../runtime/client/errors.ts'

export const targetChangedError = () =>
  new Error(t('The connection to the host has changed. Nothing was sent.'))

export const outcomeUnknownMessage = () => t("It isn't known whether the earlier message arrived.")

export const outcomeUncertainError = (cause?: unknown) =>
  new RemoteRequestError(outcomeUnknownMessage(), 409, 'command_outcome_uncertain', {
    cause,
    requestMayHaveCommitted: true,
  })

/**
 * Returns `never`, so TypeScript treats code after a call as unreachable.
 */
export function failToPersist(cause?: unknown): never {
  throw clientDraftPersistenceError(cause)
}
