/*
 * Describes commands for browser tabs as one union told apart by `kind`, from which the type is
 * inferred. Only `create-tab` has no `tabId`, and its address may be left out, while `navigate`
 * requires one.
 */
import * as z from 'zod'
import { lazy, nonEmpty, text } from '../kit.ts'

/** What a client on another machine can do with a host's embedded browser. */
export const BrowserCommandSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('create-tab'), url: text.optional() }),
    z.object({
      kind: z.enum(['close-tab', 'activate-tab', 'back', 'forward', 'reload']),
      tabId: nonEmpty,
    }),
    z.object({ kind: z.literal('navigate'), tabId: nonEmpty, url: nonEmpty }),
    z.object({
      kind: z.literal('move-tab'),
      tabId: nonEmpty,
      targetTabId: nonEmpty,
      position: z.enum(['before', 'after']),
    }),
  ]),
)
export type BrowserCommand = z.infer<typeof BrowserCommandSchema>
