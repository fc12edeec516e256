import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../bridge.ts'
import { HostCallUnavailableError } from '../hostCallUnavailable.ts'
import { isProcedureUnknown } from './errors.ts'

/**
 * Whether the user trusts the folder's files. Call it before you start a program that these name. If the user
 * hasn't decided yet, this asks them. Hosts that don't know the call never ask, so it succeeds there. After any
 * other failure, nobody has agreed.
 */
export async function isFolderTrusted(projectLocation: ProjectLocation): Promise<boolean> {
  try {
    await callHost('requireTrustedFolder', { projectLocation })
    return true
  } catch (error) {
    if (error instanceof HostCallUnavailableError || isProcedureUnknown(error)) return true
    showFailure(error)
    return false
  }
}
