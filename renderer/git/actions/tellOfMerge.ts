import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'

/** With what is left to do: so far only this machine knows of the merge. Never fails. */
export async function tellOfMerge(
  sentence: string,
  projectLocation: ProjectLocation,
  branch: string,
): Promise<void> {
  const status = await callHost('getGitStatus', { projectLocation, detail: 'summary' }).catch(() => undefined)
  const isUnpushed = status?.branch === branch && status.hasRemote && (!status.tracking || status.ahead > 0)
  toast.success(sentence, {
    ...(isUnpushed && { description: t('{branch} is not pushed yet.', { branch }), timeout: 10_000 }),
  })
}
