/*
 * Checks which addresses `sortAddresses` drops, which it marks as junk and how it orders the rest.
 */
import type { NetworkInterfaceInfo } from 'node:os';
import { expect, test } from 'vitest';
import { sortAddresses } from './lan.ts';

const at = (address: string, family = 'IPv4') => [
  { address, family, internal: false } as NetworkInterfaceInfo,
];

test('the way out comes first, addresses that no other computer reaches last', () => {
  const interfaces = {
    'Wi-Fi': at('172.32.0.1'),
    vmnet8: at('10.0.0.5'),
    Ethernet: at('192.168.1.20'),
    Ethernet2: at('10.1.1.1'),
    'apple-bridge': at('192.168.9.9'),
    tun0: at('169.254.1.1'),
    eth6: at('fe80::1', 'IPv6'),
  };
  expect(sortAddresses(interfaces, '192.168.1.20').map(({ iface, junk }) => [iface, junk])).toEqual([
    ['Ethernet', false],
    ['Ethernet2', false],
    ['apple-bridge', true],
    ['vmnet8', true],
    ['Wi-Fi', true],
  ]);
});
