import { createSocket } from 'node:dgram';
import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os';

export interface LanAddress {
  iface: string;
  ip: string;
  /** The address of the default route. */
  recommended: boolean;
  /** A virtual or non-private address, which the practice's other computers can't reach. */
  junk: boolean;
}

/** Returns this computer's addresses on the local network, the likeliest first. */
export async function lanAddresses(): Promise<LanAddress[]> {
  return sortAddresses(networkInterfaces(), await addressOfDefaultRoute());
}

const VIRTUAL = /^(utun|awdl|llw|bridge|anpi|ap|vmnet|vboxnet|gif|stf|lo|vethernet \(vuzo\))/i;
const PRIVATE = /^(192\.168|10|172\.(1[6-9]|2\d|3[01]))\./;

export function sortAddresses(
  interfaces: Record<string, NetworkInterfaceInfo[] | undefined>,
  defaultRouteIp: string | null,
): LanAddress[] {
  const found = Object.entries(interfaces).flatMap(([iface, addresses = []]) =>
    addresses
      .filter(
        ({ family, internal, address }) =>
          family === 'IPv4' && !internal && !/^(127|169\.254)\./.test(address),
      )
      .map(({ address: ip }) => ({
        iface,
        ip,
        recommended: ip === defaultRouteIp,
        junk: VIRTUAL.test(iface) || !PRIVATE.test(ip),
      })),
  );
  return found.sort(
    (one, other) =>
      Number(other.recommended) - Number(one.recommended) ||
      Number(one.junk) - Number(other.junk) ||
      one.iface.localeCompare(other.iface),
  );
}

/** Connecting a UDP socket sends nothing, but makes the system pick the outgoing interface. */
function addressOfDefaultRoute(): Promise<string | null> {
  return new Promise((answer) => {
    const socket = createSocket('udp4');
    const end = (ip: string | null) => {
      clearTimeout(timer);
      socket.removeAllListeners().on('error', () => {});
      socket.close();
      answer(ip);
    };
    const timer = setTimeout(end, 500, null);
    socket.on('error', () => end(null));
    socket.connect(53, '1.1.1.1', () => end(socket.address().address));
  });
}
