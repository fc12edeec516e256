/**
 * The practice agent, which is part of the host. It runs on the host's machine and sends nothing to a
 * company.
 */
export const PRACTICE_AGENT_KIND = 'acp-generic:practice'
