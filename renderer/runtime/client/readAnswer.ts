import type * as z from 'zod'
import { t } from '../../frame/text/t.ts'
import { RemoteRequestError } from './errors.ts'

/**
 * Validates the answer of a host. If the answer to a change is invalid, the error notes that the host may
 * still have made the change.
 */
export function readAnswer<Schema extends z.ZodType>(
  record: Schema,
  answer: unknown,
  label: string,
  mutation = false,
): z.output<Schema> {
  const read = record.safeParse(answer)
  if (read.success) return read.data
  throw new RemoteRequestError(
    t("The host's answer couldn't be read ({label}). Update this app and the host to the same version.", {
      label,
    }),
    502,
    'invalid_response',
    {
      cause: read.error,
      requestPhase: 'dispatched',
      requestMayHaveCommitted: mutation,
    },
  )
}
