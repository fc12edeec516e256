/*
 * Labels a path as a Windows or POSIX location by the host's platform.
 */
import type { ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'

export function nativeLocation(path: string): ProjectLocation {
  return { kind: process.platform === 'win32' ? 'windows' : 'posix', path }
}
