import { HostError } from '../http/hostError.ts'

/*
 * Validates names from clients that become arguments of Git. A leading hyphen would turn them into
 * options, and some URLs run commands.
 */

/** Checks the name of a branch, tag or commit. Git validates the rest itself. */
export function checkRef(name: string): string {
  if (/^-|[\0-\x20\x7f~^:?*[\\]|\.\.|@\{/.test(name)) refuse(`"${name}" is not a valid name for a branch.`)
  return name
}

/** Checks the name of a remote. URLs are refused. */
export function checkRemote(name: string): string {
  if (/^[-./]|[\0-\x20\x7f~^:?*[\\]|\.\./.test(name)) refuse(`"${name}" is not a valid name for a remote.`)
  return name
}

/** Checks a repository's URL. Allows network URLs and local folders. */
export function checkRemoteUrl(url: string): string {
  const [, scheme, host = ''] = /^([a-z][a-z\d+.-]*):\/\/(?:[^/@]*@)?([^/]*)/i.exec(url) ?? []
  // A URL without a scheme is a path or `user@host:path`. Refuse whole commands that users paste, such as
  // `git clone https://…`.
  const isKnown = scheme ? /^(https?|ssh|git|file)$/i.test(scheme) : !/^[^/]*\s[^/]*:\/\//.test(url)
  // Git starts a helper program for a URL like `name::rest`. If the name is `ext`, that can be any command.
  const startsHelper = /^[^/]*::/.test(url)
  // ssh would interpret a host that begins with a hyphen as an option.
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
