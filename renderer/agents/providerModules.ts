// Kept apart from the keys below: where only those are asked for, the build leaves the modules out.
const modules = import.meta.glob(['./providers/*.ts', '!**/*.test.ts'], { eager: true })

/** Loaded before the first render: each file in `providers/` registers what its agent adds to the interface. */
export const RENDERER_PROVIDER_MODULE_PATHS = Object.keys(modules).sort()
