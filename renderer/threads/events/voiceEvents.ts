/*
 * Passes the few host events that matter to a voice conversation on to its subscribers. Messages
 * of other types or shapes fail the schema and are ignored.
 */
import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../contracts/kit.ts'

const VoiceEventSchema = lazy(() =>
  z.discriminatedUnion('type', [
    z.object({ type: z.enum(['thread-exited', 'thread-reset']), threadId: nonEmpty }),
    z.object({
      type: z.literal('thread-voice'),
      threadId: nonEmpty,
      event: z.object({ connectionId: text, type: text, message: text.optional() }),
    }),
  ]),
)
export type VoiceEvent = z.infer<typeof VoiceEventSchema>

const listeners = new Set<(event: VoiceEvent) => void>()

/** Subscribes to host events that may end a voice conversation. */
export function subscribeVoiceEvents(listener: (event: VoiceEvent) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export function offerVoiceEvent(message: unknown): void {
  // Without subscribers the message isn't even parsed, which matters because other host messages
  // pass through here too.
  const event = listeners.size > 0 ? VoiceEventSchema.safeParse(message).data : undefined
  if (event) for (const listener of listeners) listener(event)
}
