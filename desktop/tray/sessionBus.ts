/** The parts of the D-Bus library that we use. The library's own types omit most of them. */
export type Bus = {
  connection: { on(event: 'error' | 'end', listener: () => void): void; end(): void }
  signals: { on(signal: string, listener: (body: unknown[]) => void): void }
  mangle(path: string, service: string, member: string): string
  exportInterface(object: object, path: string, about: object): void
  sendSignal(path: string, service: string, member: string, signature?: string, body?: unknown[]): void
  addMatch(match: string, done: (error: unknown) => void): void
  requestName(name: string, flags: number, done: (error: unknown) => void): void
  invoke(message: object, done: (error: unknown, value: unknown) => void): void
}
export type BusLibrary = { default: { sessionBus(): Bus } }

/**
 * Connects to the session bus, through which the programs of a Linux desktop communicate. Returns undefined
 * if there is none, as on a machine without a desktop.
 */
export async function openSessionBus(): Promise<Bus | undefined> {
  if (!process.env.DBUS_SESSION_BUS_ADDRESS) return undefined
  const { default: library } = (await import('@homebridge/dbus-native')) as unknown as BusLibrary
  return library.sessionBus()
}
