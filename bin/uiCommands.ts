import type { PromptInput } from '../host/threads/promptInput.ts'
import { realTexts } from './realTexts.ts'

/** What tests in a browser have Node do for them. */
export const uiCommands = {
  realTexts(_context: unknown, count: number) {
    // On a build machine the same texts each time: what is found there must come of the change.
    const seed = Number(process.env.QUORVANE_SEED ?? (process.env.CI ? 7 : Date.now() % 100_000))
    return { seed, texts: realTexts(seed, count) }
  },
  /** Each message as its agent gets it, in pieces. */
  async promptTexts(_context: unknown, inputs: string) {
    const { toPromptBlocks } = await import('../host/threads/promptInput.ts')
    const { findNamedFiles } = await import('../host/threads/namedFiles.ts')
    const folder = import.meta.dirname
    return Promise.all(
      (JSON.parse(inputs) as PromptInput[]).map(async (input) =>
        toPromptBlocks(input, folder, await findNamedFiles(input, folder)).map((block) =>
          block.type === 'text' ? block.text : JSON.stringify(block),
        ),
      ),
    )
  },
}

declare module 'vitest/browser' {
  interface BrowserCommands {
    realTexts: (count: number) => Promise<{ seed: number; texts: string[] }>
    promptTexts: (inputs: string) => Promise<string[][]>
  }
}
