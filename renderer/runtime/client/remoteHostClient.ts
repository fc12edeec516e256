import { HostDevices } from './devices.ts'

/**
 * Everything that can be asked of one host over HTTP. Each class of the chain adds one group of operations;
 * all of them end in `requestJson`, so a subclass that changes it changes every operation.
 */
export class RemoteHostClient extends HostDevices {}
