const MAX_KEPT_WORKTREES = 16

/**
 * Tracks which folders are watched for which session. A session's windows open and close in any order, so
 * their requests are counted.
 */
export class GitWatches {
  readonly #projects = new Map<string, { folder: string; sessions: Map<string, Interest> }>()

  watchProject(sessionId: string, projectId: string, folder: string): void {
    const project = this.#projects.get(projectId) ?? { folder, sessions: new Map<string, Interest>() }
    project.folder = folder
    const interest = project.sessions.get(sessionId) ?? { windows: 0, worktrees: [] }
    interest.windows += 1
    project.sessions.set(sessionId, interest)
    this.#projects.set(projectId, project)
  }

  /**
   * Replaces the session's list of worktrees. Several tabs of one browser share a session. In this case, also
   * keeps worktrees of the earlier list, because another tab may still show them.
   */
  watchWorktrees(sessionId: string, projectId: string, worktrees: readonly string[]): void {
    const interest = this.#projects.get(projectId)?.sessions.get(sessionId)
    if (!interest) return
    const others = interest.windows > 1 ? interest.worktrees.filter((path) => !worktrees.includes(path)) : []
    interest.worktrees = [...worktrees, ...others.slice(0, MAX_KEPT_WORKTREES)]
  }

  unwatchProject(sessionId: string, projectId: string): void {
    const interest = this.#projects.get(projectId)?.sessions.get(sessionId)
    if (!interest) return
    interest.windows -= 1
    if (interest.windows === 0) this.#forget(sessionId, projectId)
  }

  forgetSession(sessionId: string): void {
    for (const projectId of this.#projects.keys()) this.#forget(sessionId, projectId)
  }

  targets(): GitTarget[] {
    return [...this.#projects].flatMap(([projectId, { folder, sessions }]) => {
      const worktrees = new Set([...sessions.values()].flatMap((interest) => interest.worktrees))
      worktrees.delete(folder)
      const own = [...worktrees].map((worktreePath) => ({ projectId, worktreePath, folder: worktreePath }))
      return [{ projectId, folder }, ...own]
    })
  }

  #forget(sessionId: string, projectId: string): void {
    const project = this.#projects.get(projectId)
    project?.sessions.delete(sessionId)
    if (project?.sessions.size === 0) this.#projects.delete(projectId)
  }
}

type Interest = { windows: number; worktrees: readonly string[] }

/** A project's own folder, or one of its worktrees. */
export type GitTarget = { projectId: string; worktreePath?: string; folder: string }

export const targetKey = ({ projectId, worktreePath }: GitTarget) =>
  worktreePath === undefined ? projectId : `${projectId}#${worktreePath}`
