import { networkInterfaces } from 'node:os'
import ipaddr from 'ipaddr.js'

const TAILNET = ipaddr.parseCIDR('100.64.0.0/10')

/**
 * Matches the network interfaces of containers, virtual machines and tunnels, which phones can't reach: first
 * by their names on Linux, then on macOS and Windows. Only some `vEthernet` interfaces match, because others
 * may be connected to the real network.
 */
const VIRTUAL =
  /^(?:docker|br-|veth\w|virbr|vmnet|vboxnet|lxc|bridge\d|utun|vEthernet \((?:WSL|Default Switch|nat)|VMware |VirtualBox )/

/** Returns the addresses at which other devices can currently reach this machine. */
export function findAddresses(interfaces = networkInterfaces()): { lan?: string; tailnet?: string } {
  const outside = Object.entries(interfaces).flatMap(([name, entries = []]) =>
    entries.flatMap(({ address, family, internal }) =>
      internal || family !== 'IPv4' ? [] : { name, address },
    ),
  )
  // Tailscale assigns its addresses from this range.
  const isTailnet = ({ address }: { address: string }) => ipaddr.parse(address).match(TAILNET)
  const near = outside.filter((entry) => !isTailnet(entry))
  const isVirtual = ({ name }: { name: string }) => VIRTUAL.test(name)
  const lan = (near.find((entry) => !isVirtual(entry)) ?? near[0])?.address
  const tailnet = outside.find(isTailnet)?.address
  return { ...(lan && { lan }), ...(tailnet && { tailnet }) }
}
