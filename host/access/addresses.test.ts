import type { NetworkInterfaceInfo } from 'node:os'
import { expect, it } from 'vitest'
import { findAddresses } from './addresses.ts'

const at = (address: string) => [{ address, family: 'IPv4', internal: false } as NetworkInterfaceInfo]

it.each([
  ['Linux', { docker0: at('172.17.0.1'), wlan0: at('192.168.1.5') }],
  ['macOS', { utun4: at('10.8.0.2'), bridge100: at('192.168.64.1'), en0: at('192.168.1.5') }],
  [
    'Windows',
    { 'vEthernet (WSL (Hyper-V firewall))': at('172.22.0.1'), 'vEthernet (External)': at('192.168.1.5') },
  ],
])(
  "finds this machine's address in the local network, and ignores virtual networks of %s",
  (_system, found) => {
    expect(findAddresses(found)).toEqual({ lan: '192.168.1.5' })
  },
)
