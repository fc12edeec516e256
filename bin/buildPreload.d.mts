/**
 * Gives TypeScript callers the type of the preload build, which yields the script's text.
 */
export function buildPreload(): Promise<string>
