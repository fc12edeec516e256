/** The practice agent, which is part of the host. It runs on the host's machine and contacts no company. */
export const PRACTICE_AGENT_KIND = 'acp-generic:practice'
