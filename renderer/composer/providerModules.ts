/**
 * Loads all files in `providers/` before the first render. Each registers what its agent adds to the
 * interface.
 */
import.meta.glob(['./providers/*.ts', '!**/*.test.ts'], { eager: true })
