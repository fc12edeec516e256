import type { PromptInput } from '../host/threads/promptInput.ts'
import { realTexts } from './realTexts.ts'

/** Functions that tests in the browser can call in Node. */
export const uiCommands = {
  realTexts(_context: unknown, count: number) {
    // Build machines always use the same seed, and thus the same texts. So if a test fails there, the cause
    // is the tested change.
    const seed = Number(process.env.QUORVANE_SEED ?? (process.env.CI ? 7 : Date.now() % 100_000))
    return { seed, texts: realTexts(seed, count) }
  },
  /** Returns the blocks that the agent gets for each message. Those that aren't text are returned as JSON. */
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
