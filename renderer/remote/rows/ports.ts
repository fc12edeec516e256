import { notBuiltPort } from '../../contracts/notBuilt.ts'
import type { Project } from '../../contracts/records/projects/project.ts'

/** What rows of hosts need of folders above. Start-up fills it. */
export interface RowsPorts {
  /** `poll`: only what a forge may have changed. None: the git state comes when somebody looks at the project. */
  refreshProjectGitStatus:
    | ((project: Project, reason: 'manual' | 'poll', scope: 'full' | 'status') => Promise<unknown>)
    | null
}

export const ports: RowsPorts = { refreshProjectGitStatus: notBuiltPort('git status', null) }

export function fillRowsPorts(filled: Partial<RowsPorts>): void {
  Object.assign(ports, filled)
}
