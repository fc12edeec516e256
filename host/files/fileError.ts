import { HostError } from '../http/hostError.ts'

/**
 * Turns a file system error into a readable one. Clients rely on the code `ENOENT` to
 * treat a missing file as deleted.
 */
export function fileError(error: unknown, path: string): Error {
  const { code } = error as NodeJS.ErrnoException
  switch (code) {
    case 'ENOENT':
      return new HostError(404, 'ENOENT', `"${path}" doesn't exist.`)
    case 'EEXIST':
    case 'ENOTEMPTY':
      return new HostError(409, 'EEXIST', `"${path}" already exists.`)
    case 'ENOTDIR':
      return new HostError(409, 'ENOTDIR', `"${path}" is not in a folder.`)
    case 'EBUSY':
      return new HostError(409, code, `Another program is using "${path}". Close it there, then try again.`)
    case 'EACCES':
    case 'EPERM':
    case 'EROFS':
      return new HostError(403, code, `You have no permission to do this with "${path}".`)
    case 'ENOSPC':
      return new HostError(507, code, 'The disk is full.')
    default:
      return error as Error
  }
}
