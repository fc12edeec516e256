/**
 * Whether the first version is newer. Versions that aren't numeric can't be compared, so any different one
 * counts as newer.
 */
export function isVersionNewer(a: string, b: string): boolean {
  const [first, second] = [parseVersion(a), parseVersion(b)]
  if ([...first.numbers, ...second.numbers].some(Number.isNaN)) return a !== b
  for (let index = 0; index < Math.max(first.numbers.length, second.numbers.length); index += 1) {
    const difference = (first.numbers[index] ?? 0) - (second.numbers[index] ?? 0)
    if (difference !== 0) return difference > 0
  }
  if (first.preRelease === '' || second.preRelease === '') return second.preRelease !== ''
  return first.preRelease > second.preRelease
}

/** Whether a version is in the range. Only accepts numeric versions, so pre-releases are never in it. */
export function versionSatisfiesRange(
  version: string,
  { minVersion = '0', maxExclusiveMajor = Infinity }: { minVersion?: string; maxExclusiveMajor?: number },
): boolean {
  const [plain, major] = /^v?(\d+)(?:\.\d+){0,2}$/.exec(version.trim()) ?? []
  return plain !== undefined && Number(major) < maxExclusiveMajor && !isVersionNewer(minVersion, plain)
}

function parseVersion(version: string): { numbers: number[]; preRelease: string } {
  const [numbers = '', ...rest] = version.replace(/^v/, '').split('-')
  return {
    numbers: numbers.split('.').map((piece) => Number.parseInt(piece, 10)),
    preRelease: rest.join('-'),
  }
}
