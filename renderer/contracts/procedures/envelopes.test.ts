/*
 * Tests the schemas of procedure responses, mostly with result schemas from the real catalogue, so
 * a change to those procedures can fail here too.
 */
import * as z from 'zod'
import { expect, it } from 'vitest'
import { ProcedureCatalogue } from './catalogue.ts'
import { VOID_RESULT } from './define.ts'
import { ProcedureErrorEnvelopeSchema, resultEnvelopeSchema, VoidResultEnvelopeSchema } from './envelopes.ts'

it('parses a result, and adds default values for fields that the host omits', () => {
  const { resultSchema } = ProcedureCatalogue.refreshAgentStatuses
  // `resultSchema` is optional in the descriptor's type. If it were missing, `z.never()` would
  // make the parse below fail instead of letting it pass unnoticed.
  const envelope = resultEnvelopeSchema(resultSchema ?? z.never())
  expect(envelope.parse({ result: { fromCache: false }, more: 1 })).toEqual({
    result: { fromCache: false, windows: [], wsl: [] },
  })
  expect(envelope.safeParse({}).success).toBe(false)
})

it('accepts null as a result only if the procedure allows it', () => {
  const queue = resultEnvelopeSchema(ProcedureCatalogue.getThreadFollowUpQueue.resultSchema ?? z.never())
  expect(queue.parse({ result: null })).toEqual({ result: null })
  expect(VoidResultEnvelopeSchema.safeParse({}).success).toBe(true)
  const refused = VoidResultEnvelopeSchema.safeParse({ result: null })
  expect(refused.error?.issues).toMatchObject([
    { path: ['result'], message: 'void procedure results must omit `result`; null is not allowed' },
  ])
  // Even undefined is refused, so `VOID_RESULT` can't stand for an absent result in the general
  // envelope. Void calls need their own.
  expect(VOID_RESULT.safeParse(undefined).success).toBe(false)
})

it('rejects an error response without a code', () => {
  const error = (code: string) => ({ error: { code, message: 'No.' } })
  expect(ProcedureErrorEnvelopeSchema.safeParse(error('refused')).success).toBe(true)
  // Differs from the accepted error only in its empty code.
  expect(ProcedureErrorEnvelopeSchema.safeParse(error('')).success).toBe(false)
})
