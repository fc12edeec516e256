import { HostDevices } from './devices.ts'

/**
 * The HTTP client of a host. Each class in the inheritance chain adds a group of operations. All of them end
 * in `requestJson`, so overriding that affects every operation.
 */
export class RemoteHostClient extends HostDevices {}
