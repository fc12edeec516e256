import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['host/agents/real/*.real.ts'],
    setupFiles: ['./bin/testSetup.ts'],
    maxConcurrency: 3,
    testTimeout: 300_000,
    // The first run downloads the agents.
    hookTimeout: 1_200_000,
  },
})
