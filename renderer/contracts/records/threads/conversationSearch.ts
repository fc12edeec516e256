/*
 * Validates a paged conversation search: the query that asks for a page, and the page of matching
 * entries with the cursor for continuing.
 */
import * as z from 'zod'
import { flag, nonEmpty, text } from '../../kit.ts'

/**
 * `version` must be the string '1'; the number 1 fails.
 */
export const ConversationSearchQuerySchema = z.object({
  query: nonEmpty,
  cursor: nonEmpty.optional(),
  version: z.literal('1'),
})
export type ConversationSearchQuery = z.infer<typeof ConversationSearchQuerySchema>

/**
 * Loose, so fields that aren't listed here survive parsing instead of being stripped.
 */
export const ConversationSearchEntrySchema = z.looseObject({
  threadId: nonEmpty,
  itemId: nonEmpty,
  projectId: nonEmpty,
  projectName: text,
  title: text,
  excerpt: text,
  archived: flag.optional(),
})
export type ConversationSearchEntry = z.infer<typeof ConversationSearchEntrySchema>

/**
 * `nextCursor` may be null but not absent: a page without it fails validation.
 */
export const ConversationSearchPageSchema = z.looseObject({
  entries: z.array(ConversationSearchEntrySchema),
  nextCursor: nonEmpty.nullable(),
  /** Whether the host is still indexing older conversations, so that a later search may find more. */
  indexing: flag.optional(),
})
export type ConversationSearchPage = z.infer<typeof ConversationSearchPageSchema>
