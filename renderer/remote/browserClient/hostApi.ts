import { NotBuiltError } from '../../contracts/notBuilt.ts'

/** Puts a bridge to the paired host where a desktop window has its shell's. */
export function installRemoteBridge(_options: { hostSettingsWriteThrough: boolean }): void {
  throw new NotBuiltError('remote bridge')
}
