import { createSocket } from 'node:dgram';
import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os';

export interface LanAddress {
  iface: string;
  ip: string;
  /** This computer goes out by it. */
  recommended: boolean;
  /** Of a virtual network, or not of a private one: other computers of the practice don't reach it. */
  junk: boolean;
}

/** Where other computers of the practice find this one, the likeliest address first. */
export async function lanAddresses(): Promise<LanAddress[]> {
  return sortAddresses(networkInterfaces(), await addressOfDefaultRoute());
}

const VIRTUAL = /^(utun|awdl|llw|bridge|anpi|ap|vmnet|vboxnet|gif|stf|lo|vethernet \(vuzo\))/i;
const PRIVATE = /^(192\.168|10|172\.(1[6-9]|2\d|3[01]))\./;

export function sortAddresses(
  interfaces: Record<string, NetworkInterfaceInfo[] | undefined>,
  usual: string | null,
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
        recommended: ip === usual,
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

/** Connecting a datagram socket sends nothing, yet makes the system choose the way out. */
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
