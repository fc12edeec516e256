import { HostDevices } from './devices.ts'

/**
 * The HTTP client of a host. Each class in the inheritance chain adds a group of operations. All except the
 * download of images end in `requestJson`, so overriding that affects them.
 */
export class RemoteHostClient extends HostDevices {}
