/*
 * Splits a typed server address into protocol, host, port and directory, and refuses what can't be
 * read as FTP, FTPS or SFTP.
 */
import { refuseHealthNet } from '../healthnet-operation.ts';

export interface HealthNetAddress {
  protocol: 'ftp' | 'ftps' | 'sftp';
  host: string;
  port: number;
  directory: string;
}

/** Reads what the user typed: "server:2121/in", "sftp://server". */
export function parseHealthNetServer(typed: string): HealthNetAddress {
  const text = typed.trim();
  // Without a scheme, "server:2121" would be parsed with "server" as its protocol.
  const address = /^[a-z]+:\/\//i.test(text) ? text : `ftp://${text}`;
  const url = URL.parse(address);
  const protocol = url?.protocol.slice(0, -1).toLowerCase();
  if (!text || !url?.hostname || !isKnown(protocol)) return refuseHealthNet('server');
  // IPv6 hosts lose their brackets. A missing port becomes 22 for SFTP, otherwise 21. "/in/"
  // becomes "/in", and an empty path "/".
  return {
    protocol,
    host: url.hostname.replace(/^\[(.*)\]$/, '$1'),
    port: Number(url.port) || (protocol === 'sftp' ? 22 : 21),
    directory: decoded(url.pathname).replace(/\/+$/, '') || '/',
  };
}

const isKnown = (protocol: string | undefined): protocol is HealthNetAddress['protocol'] =>
  protocol === 'ftp' || protocol === 'ftps' || protocol === 'sftp';

function decoded(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    // A malformed percent sequence makes decodeURIComponent throw.
    return refuseHealthNet('server');
  }
}
