/*
 * Defines the reactions that can be shown, and computes how a list changes when the viewer toggles
 * one, without modifying the given list.
 */
import type { PrReaction } from '../../../../contracts/records/git/pullRequest.ts'
import { type Message, msg } from '../../../../frame/text/t.ts'

/** The reactions, keyed by the names that forges use for them. */
export const REACTIONS: Readonly<Record<string, { emoji: string; name: Message }>> = {
  THUMBS_UP: { emoji: '👍', name: msg('Thumbs up', 'reaction') },
  THUMBS_DOWN: { emoji: '👎', name: msg('Thumbs down', 'reaction') },
  LAUGH: { emoji: '😄', name: msg('Laugh', 'reaction') },
  HOORAY: { emoji: '🎉', name: msg('Hooray', 'reaction') },
  CONFUSED: { emoji: '😕', name: msg('Confused', 'reaction') },
  HEART: { emoji: '❤️', name: msg('Heart', 'reaction') },
  ROCKET: { emoji: '🚀', name: msg('Rocket', 'reaction') },
  EYES: { emoji: '👀', name: msg('Eyes', 'reaction') },
}

type Reactions = readonly PrReaction[]

/**
 * A missing list or entry counts as not reacted.
 */
export const hasReacted = (reactions: Reactions | undefined, content: string): boolean =>
  reactions?.find((reaction) => reaction.content === content)?.viewerReacted === true

/** Returns the reactions after the viewer has added or removed their own. */
export function toggleReaction(reactions: Reactions = [], content: string, add: boolean): Reactions {
  // Prevents counting the viewer twice, or removing a reaction they never gave. The same array is
  // returned.
  if (hasReacted(reactions, content) === add) return reactions
  const held = reactions.find((reaction) => reaction.content === content)
  // Only reached when adding, because removing a missing reaction has already returned above.
  if (!held) return [...reactions, { content, count: 1, viewerReacted: true }]
  const changed = { ...held, count: held.count + (add ? 1 : -1), viewerReacted: add }
  // Keeps the order of the others. A count that falls from 1 to 0 becomes an empty array, which
  // `flatMap` drops.
  return reactions.flatMap((one) => (one !== held ? one : changed.count > 0 ? changed : []))
}
