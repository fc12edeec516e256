/** Returns the path of a program that tests use, or undefined if this machine doesn't have it. */
export function findProgram(name: 'gh' | 'adb' | 'sshd' | 'dbus-daemon'): string | undefined
export function findHeadlessBrowser(): string | undefined
