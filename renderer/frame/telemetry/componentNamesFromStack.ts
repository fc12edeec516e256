const MOST_NAMES = 32

/** Returns the component names of a React component stack, innermost first. */
export function componentNamesFromStack(stack: string): string[] {
  const names: string[] = []
  for (const line of stack.split('\n')) {
    const name = /^\s*at\s+([^\s(]+)/.exec(line)?.[1]
    if (name && /^[A-Za-z_$][\w$.-]{0,79}$/.test(name)) names.push(name)
    if (names.length === MOST_NAMES) break
  }
  return names
}
