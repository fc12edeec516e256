import type { ContentBlock } from '@agentclientprotocol/sdk/unstable'

/**
 * Replaces halves of characters (surrogates), which are left where a long text was cut. Some agents can't
 * read a message that has one, and models then refuse the whole conversation.
 */
export const wellFormed = (text: string): string => text.replace(/\p{Surrogate}/gu, '\uFFFD')

export const wellFormedPrompt = (prompt: readonly ContentBlock[]): ContentBlock[] =>
  prompt.map((block) => (block.type === 'text' ? { ...block, text: wellFormed(block.text) } : block))
