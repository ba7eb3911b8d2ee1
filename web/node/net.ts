/**
 * Tells kinds of address apart by their form alone, and its block list blocks nothing.
 */
export const isIP = (text: string) => (/^\d+(\.\d+){3}$/.test(text) ? 4 : text.includes(':') ? 6 : 0);
export class BlockList {
  addSubnet() {}
  check = () => false;
}
