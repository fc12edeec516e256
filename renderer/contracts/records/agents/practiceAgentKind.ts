/**
 * The built-in practice agent, with which users can try out the app. It runs on the host's machine and
 * contacts no company.
 */
export const PRACTICE_AGENT_KIND = 'acp-generic:practice'
