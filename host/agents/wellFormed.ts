import type { ContentBlock } from '@agentclientprotocol/sdk/unstable'

/**
 * Without halves of characters, which are left where a long text was cut: some agents can't read a message that has one,
 * and models refuse the whole conversation from then on.
 */
export const wellFormed = (text: string): string => text.replace(/\p{Surrogate}/gu, '\uFFFD')

export const wellFormedPrompt = (prompt: readonly ContentBlock[]): ContentBlock[] =>
  prompt.map((block) => (block.type === 'text' ? { ...block, text: wellFormed(block.text) } : block))
