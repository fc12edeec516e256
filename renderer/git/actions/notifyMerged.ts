import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'

/** Reports a merge, and whether it still has to be pushed. Never fails. */
export async function notifyMerged(
  sentence: string,
  projectLocation: ProjectLocation,
  branch: string,
): Promise<void> {
  const isLeft = await isLeftToPush(projectLocation, branch).catch(() => false)
  toast.success(sentence, {
    ...(isLeft && { description: t("{branch} hasn't been pushed yet.", { branch }), timeout: 10_000 }),
  })
}

async function isLeftToPush(projectLocation: ProjectLocation, branch: string): Promise<boolean> {
  const status = await callHost('getGitStatus', { projectLocation, detail: 'summary' })
  if (!status.hasRemote) return false
  if (status.branch === branch) return status.tracking ? status.ahead > 0 : !status.isPushedElsewhere
  // The status only covers the checked-out branch, so compare the merged branch with its remote copies.
  const { branches } = await callHost('gitListBranches', { projectLocation, includeRemote: true })
  const [merged, ...pushed] = branches.filter(({ name }) => name === branch)
  return merged !== undefined && pushed.every(({ commit }) => commit !== merged.commit)
}
