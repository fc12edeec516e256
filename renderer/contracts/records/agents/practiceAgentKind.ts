/** It comes with the host, runs on that machine and belongs to no company. */
export const PRACTICE_AGENT_KIND = 'acp-generic:practice'
