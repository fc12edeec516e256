/** The path of a program that a test drives, if this machine has it. */
export function findProgram(name: 'gh' | 'adb' | 'sshd' | 'dbus-daemon'): string | undefined
export function findHeadlessBrowser(): string | undefined
