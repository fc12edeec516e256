import { HostError } from '../http/hostError.ts'

/*
 * Names from outside that become arguments of git. A hyphen at the start would make them options, and some forms
 * of addresses run commands.
 */

/** A branch, tag or commit. Git checks the rest of its rules itself. */
export function checkRef(name: string): string {
  if (/^-|[\0-\x20\x7f~^:?*[\\]|\.\.|@\{/.test(name)) refuse(`"${name}" is not a valid name for a branch.`)
  return name
}

/** The name of a remote; an address in its place is refused. */
export function checkRemote(name: string): string {
  if (/^[-./]|[\0-\x20\x7f~^:?*[\\]|\.\./.test(name)) refuse(`"${name}" is not a valid name for a remote.`)
  return name
}

/** An address that git reaches by itself: over the network, or a folder of this machine. */
export function checkRemoteUrl(url: string): string {
  const [, scheme, host = ''] = /^([a-z][a-z\d+.-]*):\/\/(?:[^/@]*@)?([^/]*)/i.exec(url) ?? []
  // Without a scheme it is a path or user@host:path, but not a whole command with an address in it.
  const isKnown = scheme ? /^(https?|ssh|git|file)$/i.test(scheme) : !/^[^/]*\s[^/]*:\/\//.test(url)
  // `name::rest` starts a helper program; with `ext` that is any command.
  const startsHelper = /^[^/]*::/.test(url)
  // ssh would take such a host for an option.
  const hidesOption = url.startsWith('-') || host.startsWith('-') || /^[^/:]*@-/.test(url)
  if (!isKnown || startsHelper || hidesOption || /[\0-\x1f\x7f]/.test(url)) {
    refuse(
      'This is not an address of a git repository. Use one that begins with https:// or ssh://, or user@host:path.',
    )
  }
  return url
}

function refuse(message: string): never {
  throw new HostError(400, 'invalid_git_name', message)
}
