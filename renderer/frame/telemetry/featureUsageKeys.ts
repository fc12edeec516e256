/** The features that hints introduce, and that product news can refer to. */
export const FEATURE_USAGE_KEYS = [
  'crews',
  'chrome-extension',
  'computer-use',
  'browser',
  'crossagents',
  'worktrees',
  'schedules',
  'pull-requests',
  'skills',
  'mcp-servers',
  'plugins',
  'custom-themes',
  'remote-access',
  'session-import',
  'workspaces',
  'ai-git',
  'voice-input',
] as const
export type FeatureUsageKey = (typeof FEATURE_USAGE_KEYS)[number]

export function isFeatureUsageKey(text: string): text is FeatureUsageKey {
  return FEATURE_USAGE_KEYS.some((key) => key === text)
}
