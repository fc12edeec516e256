/**
 * Prefixes keep kinds apart: "a" gives `wsl:a` or `project:a`.
 */
export const GLOBAL_SETTINGS_SCOPE_ID = 'user'
export const wslSettingsScopeId = (distro: string): string => `wsl:${distro}`
export const projectSettingsScopeId = (projectId: string): string => `project:${projectId}`
