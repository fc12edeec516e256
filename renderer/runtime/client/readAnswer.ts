import type * as z from 'zod'
import { t } from '../../frame/text/t.ts'
import { RemoteRequestError } from './errors.ts'

/**
 * Validates the answer of a host. After a change, the error notes that the host may have carried it out
 * anyway.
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
