/** Loaded before the first render: each file in `providers/` registers what its agent adds to the interface. */
export const RENDERER_PROVIDER_MODULE_PATHS = Object.keys(
  import.meta.glob(['./providers/*.ts', '!**/*.test.ts'], { eager: true }),
).sort()
