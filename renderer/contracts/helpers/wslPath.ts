/** The network share through which Windows programs can access the files of a WSL distribution. */
const SHARE = '\\\\wsl.localhost\\'
/**
 * Matches a path on the network share of WSL, also under an older name that Windows still uses in some
 * places.
 */
const sharePattern = /^[\\/]{2}(?:wsl\.localhost|wsl\$)[\\/]+([^\\/]+)(.*)$/is

/** Returns the path with which Windows programs can open a Linux folder. */
export function wslUncPath(distro: string, linuxPath: string): string {
  return [SHARE + distro, ...linuxPath.split('/').filter(Boolean)].join('\\')
}

export function parseWslUncPath(path: string): { distro: string; linuxPath: string } | undefined {
  const [, distro, rest = ''] = sharePattern.exec(path) ?? []
  if (!distro) return undefined
  return { distro, linuxPath: `/${rest.split(/[\\/]/).filter(Boolean).join('/')}` }
}
