import * as z from 'zod'
import { nonEmpty } from '../kit.ts'

/* The HTTP responses of procedure calls. */

const envelopes = new WeakMap<z.ZodType, z.ZodType>()

/** Returns the schema of a response with a result. Other members of the response are dropped. */
export function resultEnvelopeSchema<Result>(resultSchema: z.ZodType<Result>): z.ZodType<{ result: Result }> {
  const envelope = envelopes.get(resultSchema) ?? z.object({ result: resultSchema })
  envelopes.set(resultSchema, envelope)
  return envelope as z.ZodType<{ result: Result }>
}

/**
 * The response of a procedure that returns nothing. It must not have a `result` member, because even null
 * would be a value.
 */
export const VoidResultEnvelopeSchema = z.looseObject({}).check((context) => {
  if (!Object.hasOwn(context.value, 'result')) return
  context.issues.push({
    code: 'custom',
    input: context.value,
    path: ['result'],
    message: 'void procedure results must omit `result`; null is not allowed',
  })
})

export const ProcedureErrorEnvelopeSchema = z.object({
  error: z.object({
    code: nonEmpty,
    message: nonEmpty,
    /** Data about the failure, whose form depends on the code. */
    details: z.looseObject({}).optional(),
  }),
})
export type ProcedureErrorEnvelope = z.infer<typeof ProcedureErrorEnvelopeSchema>
