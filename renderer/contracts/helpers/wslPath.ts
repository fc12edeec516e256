/** The share through which Windows reaches the files of a WSL distribution. */
const SHARE = '\\\\wsl.localhost\\'
/** Its older name, which Windows still shows in places. */
const sharePattern = /^[\\/]{2}(?:wsl\.localhost|wsl\$)[\\/]+([^\\/]+)(.*)$/is

/** The path of a Linux folder as Windows programs open it. */
export function wslUncPath(distro: string, linuxPath: string): string {
  return [SHARE + distro, ...linuxPath.split('/').filter(Boolean)].join('\\')
}

export function parseWslUncPath(path: string): { distro: string; linuxPath: string } | undefined {
  const [, distro, rest = ''] = sharePattern.exec(path) ?? []
  if (!distro) return undefined
  return { distro, linuxPath: `/${rest.split(/[\\/]/).filter(Boolean).join('/')}` }
}
