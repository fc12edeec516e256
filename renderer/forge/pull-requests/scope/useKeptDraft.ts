import { useState } from 'react'
import * as z from 'zod'
import { parseJson } from '../../../contracts/helpers/parseJson.ts'
import { typedStorage } from '../../../state/persistence/typedStorage.ts'

/** A text that the user is writing. Stored, so that it survives a reload or a change of tabs. */
export function useKeptDraft(key: string): [text: string, change: (text: string) => void] {
  const storageKey = `quorvane-pr-text:${key}`
  const [held, setHeld] = useState(() => ({ key, text: read(storageKey) }))
  const text = held.key === key ? held.text : read(storageKey)
  function change(next: string): void {
    setHeld({ key, text: next })
    try {
      if (next) typedStorage().setItem(storageKey, next)
      else typedStorage().removeItem(storageKey)
    } catch {
      // If the browser's storage isn't available, the text is lost when the field is removed. Ignore that.
    }
  }
  return [text, change]
}

const EditSchema = z.object({
  text: z.string(),
  /** The text when editing began, to detect whether somebody else has changed it in the meantime. */
  before: z.string(),
})
export type KeptEdit = z.infer<typeof EditSchema>

/** Like `useKeptDraft`, for editing a text that the forge already has. Undefined while it isn't edited. */
export const useKeptEdit = (key: string) => useKeptRecord(key, EditSchema)

const SentSchema = z.object({
  body: z.string(),
  /**
   * The ids of the comments that existed before this one was sent. If the forge's answer is lost, only a
   * comment that isn't in this list can be the sent one.
   */
  known: z.array(z.string()),
})

/**
 * A comment that was sent, but not confirmed yet. Stored, because the page may be closed before the answer
 * arrives.
 */
export const useKeptSent = (key: string) => useKeptRecord(key, SentSchema)

function useKeptRecord<Value>(
  key: string,
  schema: z.ZodType<Value>,
): [value: Value | undefined, change: (next: Value | undefined) => void] {
  const [kept, keep] = useKeptDraft(key)
  const value = kept ? schema.safeParse(parseJson(kept)).data : undefined
  return [value, (next) => keep(next ? JSON.stringify(next) : '')]
}

function read(storageKey: string): string {
  try {
    return typedStorage().getItem(storageKey) ?? ''
  } catch {
    return ''
  }
}
