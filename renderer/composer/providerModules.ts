/** Loaded before the first render: each file in `providers/` registers what its agent adds to the interface. */
import.meta.glob(['./providers/*.ts', '!**/*.test.ts'], { eager: true })
