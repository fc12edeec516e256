import { networkInterfaces } from 'node:os'
import ipaddr from 'ipaddr.js'

const TAILNET = ipaddr.parseCIDR('100.64.0.0/10')

/**
 * Containers, virtual machines and tunnels have networks of their own, in which no phone is. First the names of Linux, then those
 * of macOS and Windows, where a switch may also lead outside.
 */
const VIRTUAL =
  /^(?:docker|br-|veth\w|virbr|vmnet|vboxnet|lxc|bridge\d|utun|vEthernet \((?:WSL|Default Switch|nat)|VMware |VirtualBox )/

/** Where other devices can reach this machine, as its networks are right now. */
export function findAddresses(interfaces = networkInterfaces()): { lan?: string; tailnet?: string } {
  const outside = Object.entries(interfaces).flatMap(([name, entries = []]) =>
    entries.flatMap(({ address, family, internal }) =>
      internal || family !== 'IPv4' ? [] : { name, address },
    ),
  )
  // No other network uses these.
  const isTailnet = ({ address }: { address: string }) => ipaddr.parse(address).match(TAILNET)
  const near = outside.filter((entry) => !isTailnet(entry))
  const isVirtual = ({ name }: { name: string }) => VIRTUAL.test(name)
  const lan = (near.find((entry) => !isVirtual(entry)) ?? near[0])?.address
  const tailnet = outside.find(isTailnet)?.address
  return { ...(lan && { lan }), ...(tailnet && { tailnet }) }
}
