import { unavailable } from './unavailable.ts';

export const connect = unavailable('connect');
export const createServer = unavailable('createServer');
export const isIP = (text: string) => (/^\d+(\.\d+){3}$/.test(text) ? 4 : text.includes(':') ? 6 : 0);
export class Socket {}
export class BlockList {
  addSubnet() {}
  addAddress() {}
  check = () => false;
}
export default { connect, createServer, isIP, Socket };
