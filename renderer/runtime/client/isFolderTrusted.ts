import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../bridge.ts'
import { HostCallUnavailableError } from '../hostCallUnavailable.ts'
import { isProcedureUnknown } from './errors.ts'

/**
 * Whether programs may start that follow the folder's files. The host refuses the call until the user trusts
 * them, so they are asked. Only hosts that don't know the call may go on without it: after any other failure,
 * nobody has agreed.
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
